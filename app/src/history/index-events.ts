import { GIFT_WRAP_KIND } from '../../../lib/gift-wrap/layers.ts';
import type { OpenedCopy } from '../../../lib/gift-wrap/open-copy.ts';
import type { OrdinaryMessage } from '../../../lib/gift-wrap/ordinary-message.ts';
import { endOf } from '../../../lib/gift-wrap/strict-event.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import type { Added, HistoryDocument, HistoryIndex } from './history-index.ts';

/** What became of events that were to be searchable. */
export type IndexCounts = Readonly<Record<Added, number>>;

const NOTE_KIND = 1;

/** Whoever sent something that is to disappear does not want to find it again. */
export const disappears = (event: Pick<NostrEvent, 'tags'>): boolean => endOf(event) !== undefined;

export const isGiftWrap = ({ kind }: Pick<NostrEvent, 'kind'>): boolean => kind === GIFT_WRAP_KIND;

/** Null for what is no lasting message: an invitation, or something damaged. */
export function openedMessage(opened: OpenedCopy | undefined): OrdinaryMessage | null {
  return opened?.kind === 'text' && opened.message.expiresAt === undefined ? opened.message : null;
}

/** A private message, by the copy in which it came: also one that the account has written itself. */
export function privateMessageDocument(copyId: string, message: OrdinaryMessage, account: string): HistoryDocument {
  const { author, peer, members, sentAt, text } = message;
  const other = author === account ? (peer ?? members.find((member) => member !== account)) : author;
  return { id: copyId, participant: other ?? account, conversation: 'nip17', sentAt, text };
}

/** Takes the account's own notes, and passes over everything else. */
export const publicNoteDocuments = (events: readonly NostrEvent[], account: string): readonly HistoryDocument[] =>
  events
    .filter((event) => event.kind === NOTE_KIND && event.pubkey === account && !disappears(event))
    .map(({ id, pubkey, created_at, content }) => ({
      id,
      participant: pubkey,
      conversation: 'public',
      sentAt: created_at,
      text: content,
      accountAuthoredKind: NOTE_KIND,
    }));

export async function addAndCount(index: HistoryIndex, documents: readonly HistoryDocument[]): Promise<IndexCounts> {
  const counts = { stored: 0, duplicate: 0, retired: 0, full: 0, 'too-long': 0 };
  for (const outcome of await index.add(documents)) counts[outcome]++;
  return counts;
}
