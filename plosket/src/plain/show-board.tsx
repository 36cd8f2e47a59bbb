/*
 * Draws one board into an element and keeps it drawn while the board passes between windows. Each
 * change of the BoardHere rebinds the subscriptions, and mounts the page again only if the board
 * itself is another one. Views from the board are kept in the closure, next to the link, the note
 * and the number of askers. The page reads all this through its options, and the shared listeners
 * tell it when to ask again. The function that is returned undoes the subscriptions and the page,
 * but does not close the BoardHere.
 */
import { shareFailureText } from '../../../lib/board/create/share-failure.ts';
import { currentInviteLink } from '../../../lib/board/people/invite-link.ts';
import type { Board, BoardSession } from '../../../lib/board/ports.ts';
import type { BoardRecordBody } from '../../../lib/board/record/check-record.ts';
import { readCurrentRecord } from '../../../lib/board/session/installed-record.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { countUnsentChanges } from '../../../lib/board/store/remove-board.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { askInDialog, type Question } from '../../../lib/ui/action-dialog.tsx';
import { copyField } from '../../../lib/ui/copy-field.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { ThemeSetting } from '../appearance/theme.ts';
import { mountBoardPage } from '../board/board-page.tsx';
import type { Drafts } from '../board/drafts.ts';
import type { BoardNotice, BoardPageOptions } from '../board/options.ts';
import type { BoardHere } from './board-here.ts';
import {
  askingText,
  closeQuestion,
  countChanges,
  endedText,
  problemText,
  removalQuestion,
  statusText,
} from './board-texts.ts';
import { UNTITLED } from './list-view.tsx';
import { rememberBoardName } from './own-boards.ts';
import { openPeople } from './people-sheet.tsx';
import { openPlaces } from './places-sheet.tsx';

const FOLLOWS = 'Another window of Quendle writes on this board. What changes there shows here.';

/**
 * The person is a public key, compared with the keys of the members' names. A rejection from
 * remove or share is shown as a note, so both should reject when they fail.
 */
export type ShowBoardNeeds = {
  readonly here: BoardHere;
  readonly person: string;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly drafts: Drafts;
  readonly textSize?: TextSizeSetting;
  readonly theme?: ThemeSetting;
  /** Back to the list. */
  leave(): void;
  /** Takes the board off this device. */
  remove(): Promise<void>;
  /** Until then, only this device has it. */
  share(session: BoardSession): Promise<void>;
};

/** Draws a board. Gives the end of that, which leaves it open. */
export function showBoard(root: HTMLElement, needs: ShowBoardNeeds): () => void {
  const { here, person, database, clock, drafts, textSize, theme, leave, remove, share } = needs;
  const { ownerDocument: document } = root;
  // The page subscribes through the options. Whatever changes the note, the link or the number of
  // askers has to tell these listeners, or the page keeps showing the old state.
  const changed = createListeners('boards');
  // Null until the board has given its first view, which is why its readers use optional access.
  let view: BoardView | null = null;
  // The board that is mounted now, which can differ from here.board until listen has compared the
  // two.
  let board: Board | null = null;
  let name = '';
  let link = '';
  let note = '';
  /** How many people ask to come in. */
  let asking = 0;
  // Both start as functions that do nothing, so that the first listen can call them like any later
  // one.
  let stopShowing = () => {};
  let stopHearing = () => {};

  // Only an explicit confirm counts as a yes; any other outcome of the dialog is a no.
  const ask = async (question: Question) => (await askInDialog(document, question, here)) === 'confirm';

  // Does not pass errors on: they become the note. Work that succeeds may set a note of its own,
  // which stays because the clearing comes first.
  async function attempt(work: () => Promise<unknown>): Promise<void> {
    note = '';
    try {
      await work();
    } catch (error) {
      note = problemText(error);
    }
    changed.tell();
  }

  /** The board goes from this device, and this screen with it. */
  async function removeBoard(): Promise<void> {
    // The id and the ended state are fixed before the first wait, so the count and the question
    // are about the board that was shown at the click.
    const boardId = here.board?.boardId ?? '';
    const ended = view?.ended;
    const count = () => database.read(['batches', 'outbox'], (all) => countUnsentChanges(all.ofBoard(boardId)));
    // Only a missing number is counted from the store. An ended board that reports 0 unsent
    // changes keeps its 0.
    const unsent = ended?.unsentChanges ?? (await count());
    if (!(await ask(removalQuestion(name || UNTITLED, { hasEnded: ended !== undefined, unsent })))) return;
    // The list is shown only after the removal has succeeded; otherwise the person stays here and
    // sees the reason.
    await remove();
    leave();
  }

  async function copyLink(): Promise<void> {
    // Taken before sharing starts, so a failure is worded by the phase at the click, not by one
    // reached meanwhile.
    const phase = view?.creationPhase;
    if (view?.localOnly && here.session) {
      note = 'Sharing the board. Your signer may ask you to approve.';
      changed.tell();
      try {
        await share(here.session);
      } catch (error) {
        console.warn('boards: one could not be shared:', error);
        note = shareFailureText(error, { phase, isOnline: navigator.onLine });
        // Ends here, since a board that was not shared gets no link.
        return changed.tell();
      }
    }
    const record = await readRecord(database, here.board?.boardId ?? '');
    link = record ? currentInviteLink(record) : '';
    // Telling first lets the page draw the link notice, whose field is looked up right after.
    // Without that field nothing is copied and the note says so.
    changed.tell();
    const field = root.querySelector<HTMLInputElement>('.board-link');
    const isCopied = field !== null && (await copyField(field));
    // Where the record's mode is approve, the link only lets people ask, and the note must not
    // promise more.
    const may = record?.mode === 'approve' ? 'can ask to join' : 'can join';
    note = isCopied ? `Link copied. Whoever has it ${may}.` : 'The link could not be copied.';
    changed.tell();
  }

  const doing = (work: () => Promise<unknown>) => () => void attempt(work);

  /** What this person can do with the board as a whole, now. */
  function choices({ ended, closing }: BoardView) {
    const { session, served } = here;
    // People and relays need all three: a session, a served board and one that has not ended.
    // Otherwise this is null, and so is everything that builds on it.
    const own = session && served && !ended ? { document, session, served, clock, person } : null;
    const kept = own?.served.kept;
    const unsent = served?.standing.now.unsent ?? 0;
    const showPeople = () => {
      // there may be another one afterwards
      link = '';
      return own ? openPeople({ ...own, ask }) : Promise.resolve();
    };
    // For a kept board, close is offered until closing begins. From then on closeWithout takes
    // over, as long as something is unsent: 2 unsent changes offer it, 0 do not.
    return {
      people: own && doing(showPeople),
      places: own && doing(() => openPlaces(own)),
      close: kept && !closing ? doing(async () => (await ask(closeQuestion(name || UNTITLED))) && kept.close()) : null,
      closeWithout:
        kept && closing && unsent > 0 ? { unsent, run: doing(() => kept.close({ discardUnsent: true })) } : null,
      remove: session && (ended || (served && !kept)) ? doing(removeBoard) : null,
    };
  }

  function notices(now: BoardView): readonly BoardNotice[] {
    const { people, remove: takeOff, closeWithout } = choices(now);
    const { ended } = now;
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

  // One object serves every mount. Its functions read the closure when they are called, so they
  // need no renewal when the board changes.
  const options: BoardPageOptions = {
    clock,
    drafts,
    ...(textSize && { textSize }),
    ...(theme && { theme }),
    leave,
    // This person comes first as You and is skipped among the known names. With names for Ann and
    // Ben and Ann as the person, the result is You and Ben.
    members: () => [
      { pubkey: person, name: 'You' },
      ...Object.entries(view?.memberNames ?? {}).flatMap(([pubkey, known]) =>
        pubkey === person ? [] : [{ pubkey, name: known }],
      ),
    ],
    actions(now) {
      const { people } = choices(now);
      return [
        ...(now.ended ? [] : [{ label: 'Copy link', run: doing(copyLink) }]),
        ...(people ? [{ label: 'People', run: people }] : []),
      ];
    },
    more(now) {
      const { places, close, remove: takeOff } = choices(now);
      const item = (label: string, run: (() => void) | null, danger = false) => (run ? [{ label, run, danger }] : []);
      // Two groups: what leaves the board in place, then what ends it here. The second one can be
      // empty.
      return [
        [
          ...item('Relays', places),
          ...item(
            'Export board',
            doing(async () => {
              const { exportBoard } = await import('./board-file.ts');
              exportBoard(document, now, clock);
            }),
          ),
        ],
        [
          ...item('Close board…', close, true),
          ...item(now.ended ? 'Take off this device…' : 'Leave board…', takeOff, true),
        ],
      ];
    },
    // A note wins over the status. The status text is asked for only when the board is saved and
    // no longer local only; otherwise there is none.
    statusNote: (now) =>
      note || (now.status === 'saved' && !now.localOnly ? statusText(now, here.served?.standing.now ?? null) : null),
    notices,
    onChange: changed.add,
  };

  function hear(next: BoardView): void {
    view = next;
    // The view is kept every time, but the name is stored only when it differs from the last one,
    // which spares a write for each edit.
    if (next.name === name) return;
    name = next.name;
    rememberBoardName(database, next.boardId, name).catch((error) =>
      console.warn('boards: a name is not kept:', error),
    );
  }

  // Without a kept board the list counts as empty, so the number falls back to 0 when this window
  // stops serving. The warning is held back once the BoardHere is no longer current.
  function countAsking(): void {
    const waiting = here.served?.kept?.approvals.waiting() ?? Promise.resolve([]);
    waiting
      .then(({ length }) => {
        asking = length;
        changed.tell();
      })
      .catch((error) => here.current() && console.warn('boards: who asks to come in is not known:', error));
  }

  /** Another window may have taken the board, or have let it go. */
  function listen(): void {
    // The old subscriptions belong to what was served before and go first, or each change of hands
    // would add another set.
    stopHearing();
    const { standing, kept } = here.served ?? {};
    const stops = [standing?.onChange(changed.tell), kept?.approvals.onChange(countAsking)];
    stopHearing = () => {
      for (const stop of stops) stop?.();
    };
    countAsking();
    // Still the same board: only what may be done with it has changed, so the page stays mounted
    // and is told to ask again.
    if (here.board === board) {
      changed.tell();
      return;
    }
    stopShowing();
    board = here.board;
    // With no board left, the old page is gone and nothing is mounted until a later change brings
    // one.
    if (!board) return;
    const stopNaming = board.subscribe(hear);
    // A window without a session has no device key, and the property is then left out altogether.
    const device = here.session?.device;
    const unmount = mountBoardPage(
      root,
      board,
      { personPubkey: person, ...(device && { devicePubkey: device }) },
      options,
    );
    // Takes down the page before the subscription that feeds its view.
    stopShowing = () => {
      unmount();
      stopNaming();
    };
  }

  const stopListening = here.onChange(listen);
  // The first call picks up the state that is already there; the subscription above brings the
  // later ones.
  listen();
  return () => {
    // Stops first, so that no change can bind or mount anything again while the rest is taken
    // down.
    stopListening();
    stopHearing();
    stopShowing();
  };
}

/**
 * Both lookups happen in one read: the last row counts as the current record, and its epoch number
 * leads to the matching epoch. Any missing piece gives null, and then there is no link.
 */
const readRecord = (database: PlosketDatabase, boardId: string): Promise<BoardRecordBody | null> =>
  database.read(['epochs', 'records'], async (all) => {
    const rows = all.ofBoard(boardId);
    const records = (await rows.all('records')).at(-1);
    const epoch = records && (await rows.get('epochs', records.epoch));
    return (epoch && readCurrentRecord(records, epoch)?.body) ?? null;
  });
