/*
 * Supplies what surrounds a board's lists: the action buttons, the menu, the notices and the
 * status line. The returned functions are asked with a current view and work out anew, through one
 * shared helper, what may be offered. Clicks run through a wrapper that turns errors into a note.
 * Link, note and number of askers live in the closure, so a change to them shows only after a
 * redraw. While the board is served here, subscriptions keep the standing and the number of askers
 * up to date.
 */
import { shareFailureText } from '../../../lib/board/create/share-failure.ts';
import { currentInviteLink } from '../../../lib/board/people/invite-link.ts';
import type { BoardRecordBody } from '../../../lib/board/record/check-record.ts';
import { readCurrentRecord } from '../../../lib/board/session/installed-record.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { countUnsentChanges } from '../../../lib/board/store/remove-board.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import { copyField } from '../../../lib/ui/copy-field.ts';
import type { MenuItem } from '../../../lib/ui/menu.tsx';
import type { BoardNotice } from '../board/options.ts';
import { type BoardOnScreen, type BoardPart, servedHere, whileServed } from '../boards/board-on-screen.ts';
import { shareBoard } from '../boards/share-board.ts';
import {
  askingText,
  closeQuestion,
  countChanges,
  endedText,
  problemText,
  removalQuestion,
  statusText,
} from './board-texts.ts';
import { openPeople } from './people-sheet.tsx';
import { openPlaces } from './places-sheet.tsx';

const FOLLOWS = 'Another window of Quendle writes on this board. What changes there shows here.';

/** The plain forms for what a board has beside its lists. */
export function plainPart(board: BoardOnScreen): BoardPart {
  const { boards, boardId, here } = board;
  const { database, document, person, clock } = boards;
  // Empty means that there is no link notice. Copying fills it, and opening the people sheet
  // empties it.
  let link = '';
  // While this is not empty, it takes the place of the usual status text.
  let note = '';
  /** How many people ask to come in. */
  let asking = 0;

  const ask = (question: Question) => boards.dialogs.confirmInRoom(here, question);

  // The old note goes before the work starts, so that the work can leave its own. An error becomes
  // the note instead of a rejection, and the redraw follows in both cases.
  async function attempt(work: () => Promise<unknown>): Promise<void> {
    note = '';
    try {
      await work();
    } catch (error) {
      note = problemText(error);
    }
    board.redraw();
  }

  /** The board goes from this device, and this screen with it. */
  async function removeBoard(): Promise<void> {
    const ended = board.view?.ended;
    const count = () => database.read(['batches', 'outbox'], (all) => countUnsentChanges(all.ofBoard(boardId)));
    // An ended board may bring its own number, and 0 counts as one: only a missing number leads to
    // a read of the store.
    const unsent = ended?.unsentChanges ?? (await count());
    if (!(await ask(removalQuestion(board.name, { hasEnded: ended !== undefined, unsent })))) return;
    // Leaving comes last. If the removal fails, the error becomes a note and this screen stays.
    await boards.open.remove(boardId);
    boards.go('#/');
  }

  async function copyLink(): Promise<void> {
    const { view } = board;
    // A board that only this device has must be shared before its link is of use to others.
    // Without a session this step is passed over.
    if (view?.localOnly && here.session) {
      note = 'Sharing the board. Your signer may ask you to approve.';
      board.redraw();
      try {
        await shareBoard(here.session, boards);
      } catch (error) {
        console.warn('boards: one could not be shared:', error);
        // Caught here and not in attempt, because this text depends on the phase and on being
        // online. The return keeps a link from being made after a failed share.
        note = shareFailureText(error, { phase: view.creationPhase, isOnline: navigator.onLine });
        return board.redraw();
      }
    }
    const record = await readRecord(database, boardId);
    link = record ? currentInviteLink(record) : '';
    // The link notice has to be in the page before its field can be looked up. If no field is
    // found, the note says that copying failed, but the link stays in the notices.
    board.redraw();
    const field = document.querySelector<HTMLInputElement>('.board-link');
    const isCopied = field !== null && (await copyField(field));
    const may = record?.mode === 'approve' ? 'can ask to join' : 'can join';
    note = isCopied ? `Link copied. Whoever has it ${may}.` : 'The link could not be copied.';
    board.redraw();
  }

  // The handler returns nothing, so whoever calls it need not wait or catch.
  const doing = (work: () => Promise<unknown>) => () => void attempt(work);

  /** What this person can do with the board as a whole, now. */
  function choices({ ended, closing }: BoardView) {
    // A null stands for something that is not offered now. Close needs a kept board that has not
    // ended, while remove needs an ended one or one that is not kept, so the two are not offered
    // together.
    const { session } = here;
    const serving = servedHere(board);
    const own = serving && !ended ? { ...serving, document, clock, person: person.pubkey } : null;
    const kept = own?.served.kept;
    const unsent = here.served?.standing.now.unsent ?? 0;
    const showPeople = () => {
      // there may be another one afterwards
      link = '';
      return own ? openPeople({ ...own, ask }) : Promise.resolve();
    };
    // Close and closeWithout exclude each other through closing. With closing set and 3 unsent
    // changes, closeWithout carries 3; with 0 it is null, since nothing would be discarded.
    return {
      people: own && doing(showPeople),
      places: own && doing(() => openPlaces(own)),
      close: kept && !closing ? doing(async () => (await ask(closeQuestion(board.name))) && kept.close()) : null,
      closeWithout:
        kept && closing && unsent > 0 ? { unsent, run: doing(() => kept.close({ discardUnsent: true })) } : null,
      remove: session && (ended || (serving && !kept)) ? doing(removeBoard) : null,
    };
  }

  function notices(now: BoardView): readonly BoardNotice[] {
    const { people, remove: takeOff, closeWithout } = choices(now);
    const { ended } = now;
    // Each notice is spread from a list of one or none, so those that do not apply leave no gap
    // and the order stays fixed.
    return [
      ...(link ? [{ id: 'link', text: 'Link to this board', link }] : []),
      ...(asking > 0 && people
        ? [{ id: 'asking', text: askingText(asking), actions: [{ label: 'Show', name: 'Show who asks', run: people }] }]
        : []),
      ...(here.session ? [] : [{ id: 'follows', text: FOLLOWS }]),
      ...(ended
        ? [
            {
              id: 'ended',
              text: endedText(ended),
              actions: takeOff ? [{ label: 'Take off this device', run: takeOff }] : [],
            },
          ]
        : []),
      ...(closeWithout
        ? [
            {
              id: 'closing',
              text: `The board closes once ${countChanges(closeWithout.unsent)} of yours can be sent.`,
              actions: [{ label: 'Close without', run: closeWithout.run }],
            },
          ]
        : []),
    ];
  }

  whileServed(board, ({ served: { standing, kept } }, life) => {
    life.onClose(standing.onChange(board.redraw));
    if (!kept) return;
    // Reads the whole list each time and sets its length, so repeated calls do not add up. After a
    // failure the last number stays.
    const count = () =>
      kept.approvals
        .waiting()
        .then(({ length }) => {
          asking = length;
          board.redraw();
        })
        .catch((error) => life.current() && console.warn('boards: who asks to come in is not known:', error));
    // Subscribed before the first count, so that a change during that count leads to another one.
    life.onClose(kept.approvals.onChange(count));
    void count();
  });

  return {
    actions(now) {
      const { people } = choices(now);
      return [
        ...(now.ended ? [] : [{ label: 'Copy link', run: doing(copyLink) }]),
        ...(people ? [{ label: 'People', run: people }] : []),
      ];
    },
    more(now) {
      const { places, close, remove: takeOff } = choices(now);
      // Without a handler the entry is left out, not shown as disabled.
      const item = (label: string, run: (() => void) | null, danger = false): readonly MenuItem[] =>
        run ? [{ label, run, danger }] : [];
      return [
        ...item('Relays', places),
        ...item(
          'Export board',
          doing(async () => {
            // Loaded only when chosen. A failed import ends up in the note like any other error,
            // and what is exported is the view the menu was built from.
            const { exportBoard } = await import('./board-file.ts');
            exportBoard(document, now, clock);
          }),
        ),
        ...item('Close board…', close, true),
        ...item(now.ended ? 'Take off this device…' : 'Leave board…', takeOff, true),
      ];
    },
    statusNote: (now) =>
      note || (now.status === 'saved' && !now.localOnly ? statusText(now, here.served?.standing.now ?? null) : null),
    notices,
  };
}

/**
 * Takes the last row as the current record and looks up the epoch that it names, within one read.
 * Null when there is no row, no such epoch, or no record that can be read from them.
 */
const readRecord = (database: PlosketDatabase, boardId: string): Promise<BoardRecordBody | null> =>
  database.read(['epochs', 'records'], async (all) => {
    const rows = all.ofBoard(boardId);
    const records = (await rows.all('records')).at(-1);
    const epoch = records && (await rows.get('epochs', records.epoch));
    return (epoch && readCurrentRecord(records, epoch)?.body) ?? null;
  });
