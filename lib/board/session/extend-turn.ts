import type { BoardTurn } from '../ports.ts';

/** A turn, and what its step has looked up. The counters change while it lasts. */
export function extendTurn<More extends object>(turn: BoardTurn, more: More): BoardTurn & More {
  const { rows, doc, apply, showReplaced, reload, save } = turn;
  return {
    rows,
    doc,
    get counters() {
      return turn.counters;
    },
    apply,
    showReplaced,
    reload,
    save,
    ...more,
  };
}
