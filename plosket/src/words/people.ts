import { npubEncode } from 'nostr-tools/nip19';
import type { BoardView } from '../../../lib/board/view.ts';
import { isHexKey } from '../../../lib/check.ts';

export type BoardMember = {
  readonly pubkey: string;
  readonly name: string;
};

/** Enough of a public key to recognise it. What a card names may be none. */
export function shortKey(pubkey: string): string {
  const text = isHexKey(pubkey) ? npubEncode(pubkey) : pubkey;
  return `${text.slice(0, 10)}…${text.slice(-4)}`;
}

/** Anybody on a board can write what others are called there: where it matters, the key stands beside it. */
export const personName = (pubkey: string, names: BoardView['memberNames']): string =>
  names[pubkey] ?? shortKey(pubkey);

/** Those whom cards name, as often as they do. */
export const assigneesIn = (cards: BoardView['records']): readonly string[] =>
  cards.flatMap(({ assignees }) => assignees);

/** Those who may be on the board, then those whom its cards name. The board's own names come first. */
export function boardMembers(
  memberNames: BoardView['memberNames'],
  known: readonly BoardMember[],
  assigned: Iterable<string>,
): readonly BoardMember[] {
  const names = new Map<string, string | undefined>(known.map(({ pubkey, name }) => [pubkey, name]));
  for (const pubkey of assigned) if (!names.has(pubkey)) names.set(pubkey, undefined);
  return Array.from(names, ([pubkey, name]) => ({
    pubkey,
    name: memberNames[pubkey] ?? name ?? shortKey(pubkey),
  }));
}
