import type { WaitingFiles } from '../../files/group-storage/waiting-files.ts';
import type { Status } from '../../shell/status-line.ts';
import type { Conversation } from '../conversation.ts';
import type { Outbox } from '../outbox/outbox.ts';
import type { PendingRecord, Renew } from '../outbox/pending-message.ts';
import { heldFilesOf } from './held-files.ts';
import { readOwnMessage } from './own-message.ts';

export type RestoreNeeds = {
  readonly outbox: Pick<Outbox, 'resume' | 'strand'>;
  /** By its name. Opens it when nobody has yet. */
  conversation(name: string): { readonly conversation: Conversation; readonly renew: Renew };
  readonly waiting: WaitingFiles;
  say(status: Status): void;
};

const UNREADABLE = 'This device could not read the messages that you had not sent yet in this room.';

/** Takes up messages that were written on earlier visits, or in windows that have left the room, and never sent. */
export async function restoreOutbox(
  restored: Promise<readonly PendingRecord[]>,
  { outbox, say, ...needs }: RestoreNeeds,
): Promise<void> {
  try {
    for (const record of await restored) {
      const { conversation, renew } = needs.conversation(record.channel);
      const { log, publish, isKept } = conversation;
      const message = readOwnMessage(conversation, record);
      const held = record.storage && message ? heldFilesOf(message, needs.waiting) : undefined;
      if (message) {
        log.countWaiting(message);
        outbox.resume(record.id, { publish, isKept, renew, held });
      } else outbox.strand(record.id, { isKept, renew });
    }
  } catch (error) {
    console.warn('Unsent messages could not be restored:', error);
    say({ kind: 'problem', text: UNREADABLE });
  }
}
