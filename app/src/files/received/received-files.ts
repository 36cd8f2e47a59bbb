import { createListeners, type Listeners } from '../../../../lib/flow/listeners.ts';
import type { ReceivedFile, SentFile } from './received-file.ts';

/** Gives a file its life on screen, and hears of its changes until it leaves. */
export type ReceiveFile = (sent: SentFile, onChange: () => void) => ShownFile;

export type ShownFile = { readonly file: ReceivedFile; leave(): void };

type KeptFile = { readonly file: ReceivedFile; readonly listeners: Listeners };

/** The files of a room. A file that the person has begun to open stays open while they read elsewhere in the conversation. */
export function createReceivedFiles(create: (sent: SentFile, onChange: () => void) => ReceivedFile) {
  const files = new Map<string, KeptFile>();

  function take(name: string, sent: SentFile): KeptFile {
    const known = files.get(name);
    if (known) return known;
    const listeners = createListeners('received file');
    const kept = { file: create(sent, listeners.tell), listeners };
    files.set(name, kept);
    return kept;
  }

  const receive: ReceiveFile = (sent, onChange) => {
    const name = JSON.stringify([sent.sender, sent.participant, sent.attachment]);
    const { file, listeners } = take(name, sent);
    const stopListening = listeners.add(onChange);
    return {
      file,
      leave() {
        stopListening();
        if (listeners.size === 0 && file.state.at === 'closed') files.delete(name);
      },
    };
  };

  return {
    receive,
    close() {
      for (const { file } of files.values()) file.close();
      files.clear();
    },
  };
}
