import { useEffect, useState } from 'preact/hooks';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { shortKey } from '../../words/people.ts';
import type { BoardPage } from '../page.ts';

/** The key stands beside the writer's name, because members can give themselves that of another, too. */
export const FalseName = ({ name, pubkey }: { readonly name: string; readonly pubkey: string }) => (
  <span class="false-name">
    Written by <bdi>{name}</bdi>
    {name !== shortKey(pubkey) && ` (${shortKey(pubkey)})`}
  </span>
);

/** Gives them by the ids of the entries. */
export function useFalseNames({ board: { boardId }, options, current }: BoardPage, card: CardSnapshot) {
  const [found, setFound] = useState<ReadonlyMap<string, string>>(new Map());
  useEffect(() => {
    let isWanted = true;
    options.findFalseNames?.(card.id).then(
      (names) => isWanted && setFound(names),
      (error) => current() && console.warn('boards: the writers of a card are not known:', error),
    );
    return () => {
      isWanted = false;
    };
  }, [boardId, card]);
  return found;
}
