import {
  type ConversationLog,
  type ConversationLogOptions,
  createConversationLog,
  type Writer,
} from '../../chat/conversation-log.ts';
import type { NostrEvent } from '../../nostr/event.ts';

/** The conversations of a session: the room's own and its channels. What changes for one changes for all. */
export type RoomLogs = {
  /** Without a name, the room's own. The same name gives the same log. */
  open(channel?: string): ConversationLog;
  setCredential(credential: NostrEvent): void;
  setDisplayName(name: string): void;
  stopSending(): void;
  close(): void;
};

export function createRoomLogs(shared: ConversationLogOptions & { readonly writer: Writer }): RoomLogs {
  const logs = new Map<string | undefined, ConversationLog>();
  let { writer } = shared;
  let isSending = true;

  return {
    open(channel) {
      const known = logs.get(channel);
      if (known) return known;
      const log = createConversationLog({ ...shared, writer, channel });
      if (!isSending) log.stopSending();
      logs.set(channel, log);
      return log;
    },
    setCredential(credential) {
      writer = { ...writer, credential };
      for (const log of logs.values()) log.setCredential(credential);
    },
    setDisplayName(name) {
      writer = { ...writer, name };
      for (const log of logs.values()) log.setDisplayName(name);
    },
    stopSending() {
      isSending = false;
      for (const log of logs.values()) log.stopSending();
    },
    close() {
      for (const log of logs.values()) log.close();
    },
  };
}
