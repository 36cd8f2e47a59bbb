import { npubEncode } from 'nostr-tools/nip19';
import type { BoardView } from '../../../lib/board/view.ts';
import { isHexKey } from '../../../lib/check.ts';

export type BoardMember = {
  readonly pubkey: string;
  readonly name: string;
};

/** The ends of a public key, enough to recognise it. A card may also name a text that is no key. */
export function shortKey(pubkey: string): string {
  const text = isHexKey(pubkey) ? npubEncode(pubkey) : pubkey;
  return `${text.slice(0, 10)}…${text.slice(-4)}`;
}

/** The name that the board has for a person. Any member can write these names: where it matters, the key stands beside them. */
export const personName = (pubkey: string, names: BoardView['memberNames']): string =>
  names[pubkey] ?? shortKey(pubkey);

/** The people whom the cards name, as often as they do. */
export const assigneesIn = (cards: BoardView['records']): readonly string[] =>
  cards.flatMap(({ assignees }) => assignees);

/** The people who may be on the board, then those whom its cards name. The board's own names for them come first. */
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
