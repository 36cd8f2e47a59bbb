import type { NostrEvent } from '../../nostr/event.ts';
import type { StrictRekey } from '../../session/kit.ts';
import { openRekeyEnvelope, rekeyEpoch } from '../epochs/winner.ts';
import type { JoinRefusalReason } from '../link/refusal.ts';
import type { KnownEpoch } from './read-board-now.ts';

export type NextKey = { readonly event: NostrEvent; readonly notice: StrictRekey['notice'] };

/** The change of key that ended the epoch, of those that relays gave. All devices follow the one with the lowest id. */
export function findNextKey(rekeys: readonly NostrEvent[], board: KnownEpoch): NextKey | null {
  const { keys } = board;
  const next = rekeys.filter((event) => rekeyEpoch(event) === keys.epoch + 1);
  for (const event of next.toSorted((a, b) => (a.id < b.id ? -1 : 1))) {
    // the others came after a key that has lost
    const opened = openRekeyEnvelope(event, board, keys);
    if (opened) return { event, notice: opened.notice };
  }
  return null;
}

/** Two computers of the keeper changed the key at once, and this epoch is that of the one which lost. */
export const hasLost = (rekeys: readonly NostrEvent[], { keys, checkpoint }: KnownEpoch): boolean =>
  checkpoint !== null &&
  rekeys.some((event) => rekeyEpoch(event) === keys.epoch && event.id < checkpoint.winningRekeyId);

/** Gives the reason why the key of this epoch no longer leads onto the board. Each change of key also brings a new link. */
export function whyOvertaken(
  rekeys: readonly NostrEvent[],
  board: KnownEpoch,
  person: string,
): JoinRefusalReason | null {
  if (hasLost(rekeys, board)) return 'contested';
  const next = findNextKey(rekeys, board);
  if (next?.notice.closed) return 'closed';
  if (next?.notice.removed.includes(person)) return 'removed-since';
  if (next) return 'link-not-current';
  const { epoch } = board.keys;
  const later = rekeys.map(rekeyEpoch).filter((each) => each > epoch);
  // the one between is lost
  return later.length > 0 && !later.includes(epoch + 1) ? 'link-not-current' : null;
}
