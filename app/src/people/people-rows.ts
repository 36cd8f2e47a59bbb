import { shortNpub } from '../account/short-npub.ts';
import type { InboxThread } from './inbox/people-inbox.ts';

/** Somebody in the list. */
export type PersonRow = {
  readonly pubkey: string;
  readonly title: string;
  /** What was written last. */
  readonly line: string;
  /** When that was. */
  readonly note: string;
  readonly unread: number;
};

export type RowsNeeds = {
  readonly account: string;
  isKnown(pubkey: string): boolean;
  /** Whole seconds, as people say them. */
  timeText(seconds: number): string;
};

/** Those with whom the person writes. Whoever they look for by key comes first, also without a message. */
export function personRows(
  threads: readonly InboxThread[],
  found: string | null,
  { account, isKnown, timeText }: RowsNeeds,
): readonly PersonRow[] {
  const rows = threads.map(({ peer, messages, unread }): PersonRow => {
    const last = messages.at(-1);
    const text = last?.author === account ? `You: ${last.text}` : (last?.text ?? '');
    const line = isKnown(peer) ? text : 'Message request';
    return { pubkey: peer, title: shortNpub(peer), line, note: last ? timeText(last.sentAt) : '', unread };
  });
  if (!found) return rows;
  const known = rows.find(({ pubkey }) => pubkey === found);
  return [known ?? { pubkey: found, title: shortNpub(found), line: '', note: '', unread: 0 }];
}
