import type { BoardSession } from '../../../lib/board/ports.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import type { DraftPlace, Drafts, PlacedDraft } from '../board/drafts.ts';
import { readDraft } from '../board/read-draft.ts';

/** Keeps on this device what a person has typed on their boards, until it is stored there or the board goes. */
export type KeptDrafts = {
  /** Brings back what was left on a board, for the window that writes there from now on. What it keeps goes on to the next one. */
  restore(session: Pick<BoardSession, 'boardId' | 'onClose'>): Promise<void>;
  /** Drafts that would be lost if the page went away now. */
  unkept(): readonly PlacedDraft[];
  /** Resolves when all that was typed so far is on the disk, or cannot be. */
  settled(): Promise<void>;
};

type KeptDraftsNeeds = {
  readonly drafts: Drafts;
  readonly database: PlosketDatabase;
  readonly person: string;
  readonly clock: Pick<Clock, 'later'>;
  readonly life: Pick<Life, 'onClose'>;
};

/** A program that is killed loses no more than was typed in this time. */
const KEPT_WITHIN_MS = 250;

const rowsOf = (person: string, boardId: string) => `ui:draft:${person}:${boardId}:`;

export function keepDrafts({ drafts, database, person, clock, life }: KeptDraftsNeeds): KeptDrafts {
  /** What differs from the disk, by the ids of its rows. An entry is replaced with each letter. */
  const due = new Map<string, { readonly place: DraftPlace }>();
  const inTurn = createTurns();
  let stopWaiting: (() => void) | null = null;

  const idOf = ({ boardId, cardId = '', columnId = '', field }: DraftPlace) =>
    `${rowsOf(person, boardId)}${cardId}:${columnId}:${field}`;

  function changed(place: DraftPlace): void {
    due.set(idOf(place), { place });
    // a comment that was posted must not come back into its field, to be posted again
    if (drafts.at(place) === null) void settled();
    else stopWaiting ??= clock.later(() => void settled(), KEPT_WITHIN_MS);
  }

  async function write(): Promise<void> {
    stopWaiting?.();
    stopWaiting = null;
    const entries = [...due];
    if (entries.length === 0) return;
    try {
      await database.write(['boards', 'device'], async (all) => {
        for (const [id, { place }] of entries) {
          const draft = drafts.at(place);
          // another window, or a sign-out, may have taken the board off this device: nothing of it may come back
          const isHere = (await all.ofBoard(place.boardId).get('boards')) !== undefined;
          if (draft && isHere) await all.device.put({ id, ...draft });
          else await all.device.delete(id);
        }
      });
      for (const [id, entry] of entries) if (due.get(id) === entry) due.delete(id);
    } catch (error) {
      console.warn('boards: what is being typed is not kept:', error);
    }
  }

  const settled = () => inTurn(write);

  const letGo = (boardId: string) =>
    inTurn(async () => {
      await write();
      for (const draft of drafts.all()) if (draft.boardId === boardId && !due.has(idOf(draft))) drafts.handOver(draft);
    });

  life.onClose(drafts.onChange(changed));
  life.onClose(settled);
  return {
    restore({ boardId, onClose }) {
      onClose(() => letGo(boardId));
      return inTurn(async () => {
        try {
          const rows = await database.read(['device'], ({ device }) => device.startingWith(rowsOf(person, boardId)));
          drafts.bring(rows.flatMap((row) => readDraft(row, boardId) ?? []));
        } catch (error) {
          console.warn('boards: what was being typed cannot be read:', error);
        }
      });
    },
    unkept: () => [...due.values()].flatMap(({ place }) => drafts.at(place) ?? []),
    settled,
  };
}
