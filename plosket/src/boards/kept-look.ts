import type { BoardSession } from '../../../lib/board/ports.ts';
import { documentVersion, readFacts } from '../../../lib/board/session/load-document.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { type FirstCards, firstCardsOf } from '../board/first-cards.ts';
import { isWritten } from './board-here.ts';
import { untilIdle } from './until-idle.ts';

/** A board with fewer cards is read as soon as this would be. */
export const FEWEST_CARDS = 300;
const QUIET_MS = 3_000;
/** The form of a kept look. One from an earlier version of the program is not read. */
const FORM = 2;

const rowOf = (boardId: string) => `ui:first-look:${boardId}`;

/** Keeps the first look of a large board, whenever it has not changed for a moment, until its session closes. */
export function keepFirstLook(session: BoardSession, clock: Clock): void {
  const { boardId } = session;
  let stopWaiting = () => {};

  async function keep(): Promise<void> {
    await untilIdle();
    if (!session.current()) return;
    await session.turn(['device'], async ({ rows: { device }, counters }) => {
      const id = rowOf(boardId);
      const version = documentVersion(counters);
      // a look that cannot be read is written anew
      const known = await device.get(id).catch(() => null);
      if (known?.version === version && known.form === FORM) return;
      await device.put({ id, form: FORM, version, cards: firstCardsOf(session.snapshot()) });
    });
  }

  session.onClose(() => stopWaiting());
  session.subscribe(({ records, ended }) => {
    stopWaiting();
    if (ended || records.length < FEWEST_CARDS) return;
    const failed = (error: unknown) =>
      session.current() && console.warn('boards: how one looks first is not kept:', error);
    stopWaiting = clock.later(() => void keep().catch(failed), QUIET_MS);
  });
}

type Needs = { readonly database: PlosketDatabase; readonly locks: LockManager };

/**
 * A board as it will look once its document has been read, which takes a while with thousands of cards. Null when anything on it has changed
 * since that was kept, and for a board on which this window can't write at once.
 */
export async function readFirstLook({ database, locks }: Needs, boardId: string): Promise<BoardView | null> {
  try {
    const reading = database.read(['boards', 'counters', 'device'], async (all) => {
      const rows = all.ofBoard(boardId);
      const [look, counters, facts] = await Promise.all([
        rows.device.get(rowOf(boardId)),
        rows.get('counters'),
        readFacts(rows),
      ]);
      if (!look || !counters || look.form !== FORM || look.version !== documentVersion(counters)) return null;
      const { writerHold, closeRequested, closingBoard } = counters;
      if (facts.ended || writerHold || closeRequested || closingBoard) return null;
      return { cards: look.cards as unknown as FirstCards, facts };
    });
    const [kept, isElsewhere] = await Promise.all([reading, isWritten(locks, boardId)]);
    if (!kept || isElsewhere) return null;
    const { localOnly, creationPhase } = kept.facts;
    return {
      boardId,
      activityKey: '',
      ...kept.cards,
      starterCardIds: [],
      views: [],
      status: 'saved',
      localOnly,
      ...(creationPhase && { creationPhase }),
      hasUndo: false,
      hasRedo: false,
      replaced: [],
    };
  } catch (error) {
    console.warn('boards: how one looks first cannot be read:', error);
    return null;
  }
}
