import type { BoardView } from '../../../lib/board/view.ts';

export type BoardMember = {
  readonly pubkey: string;
  readonly name: string;
};

const SHOWN_OF_KEY = 12;

/** Those who may be on the board, then those whom its cards name. The board's own names come first. */
export function boardMembers(
  { memberNames, records }: Pick<BoardView, 'memberNames' | 'records'>,
  known: readonly BoardMember[],
): readonly BoardMember[] {
  const names = new Map<string, string | undefined>(known.map(({ pubkey, name }) => [pubkey, name]));
  for (const { assignees } of records)
    for (const pubkey of assignees) if (!names.has(pubkey)) names.set(pubkey, undefined);
  return Array.from(names, ([pubkey, name]) => ({
    pubkey,
    name: memberNames[pubkey] ?? name ?? `${pubkey.slice(0, SHOWN_OF_KEY)}…`,
  }));
}
