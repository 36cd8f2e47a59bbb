import type { Completion } from '../../../lib/board/files/complete.ts';
import type { AttachmentRow } from '../../../lib/board/files/file-row.ts';
import type { WaitingFile } from '../../../lib/board/waiting-files/waiting-file.ts';
import { fileRowText } from '../board/files/row-words.ts';

export type FileAnnouncer = {
  /** Tells each thing once, however often its row is drawn. */
  hear(rows: readonly AttachmentRow[]): void;
  /** Forgets what was said about a file: the person tries again, and wants to hear how that goes. */
  forget(id: string): void;
};

/** Reads out how files fare on their way to a card. */
export function createFileAnnouncer(say: (text: string) => void): FileAnnouncer {
  const said = new Map<string, Set<string>>();
  return {
    hear(rows) {
      for (const row of rows) {
        const text = wayText(row);
        const before = said.get(row.id) ?? new Set();
        if (!text || before.has(text)) continue;
        said.set(row.id, before.add(text));
        say(text);
      }
    },
    forget: (id) => void said.delete(id),
  };
}

function wayText({ name, size, isOnCard, state }: AttachmentRow): string | null {
  switch (state.kind) {
    case 'uploading':
      // other members have the file already, and further copies need no announcement
      return isOnCard ? null : `Uploading ${name}.`;
    case 'queued':
      return state.reason === 'offline' ? `${name} is waiting to upload. You’re offline.` : null;
    case 'partial':
      return state.failure ? `${name} is on this card, but only ${state.saved} of ${state.of} servers took it.` : null;
    case 'failed':
      return `${name} wasn’t uploaded. ${fileRowText(size, state).replace('Not uploaded. ', '')}`;
    default:
      return null;
  }
}

/** What there is to say once a file's way has ended. Null for a further copy, and for one that the person took off. */
export function completionText({ file: { name }, attachedAt }: WaitingFile, completion: Completion): string | null {
  if (completion === 'card-gone') return `The card was deleted, so ${name} wasn’t attached.`;
  return completion === 'taken-off' || attachedAt !== undefined ? null : `${name} attached.`;
}
