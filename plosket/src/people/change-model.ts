import type { JoinRequest } from '../../../lib/board/approval/requests.ts';
import type { KeeperChange } from '../../../lib/board/keeper/change.ts';
import { type CurrentLink, inspectInviteLink } from '../../../lib/board/keeper/invite-link.ts';
import type { KeyProgress } from '../../../lib/board/keeper/progress.ts';
import { hasToBeRead, type ReviewedPlan } from '../../../lib/board/keeper/review.ts';
import { type BoardPeople, inspectBoardPeople } from '../../../lib/board/people/people.ts';
import { saveBoardEntry } from '../../../lib/board/people/saved-entry.ts';
import { type BoardEndpoints, inspectBoardEndpoints } from '../../../lib/board/places/reach.ts';
import type { RelayWayOut } from '../../../lib/board/places/way-out.ts';
import { readFileServers } from '../../../lib/board/store/boards-here.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { createTimer } from '../../../lib/flow/timer.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import type { BoardOnScreen, ServedHere } from '../boards/board-on-screen.ts';
import { personName } from '../words/people.ts';
import { type BegunChange, type ChangeCard, type ChangeFacts, keeperChangeCard } from './change-card.ts';
import { cancelledText, changeTexts, type Removed, removedBy, TOO_LATE } from './change-words.ts';
import { boardName } from './naming.ts';
import { YOU } from './people-words.ts';
import { keeperRefusalReason, type ListFailure, listFailureOf } from './refusals.ts';

/** The people and places of a board, as this device knows them. */
export type PeopleFacts = {
  readonly people: BoardPeople;
  readonly places: BoardEndpoints;
  readonly invite: CurrentLink | null;
  /** The people who ask to join. Only the keeper gets them. */
  readonly requests: readonly JoinRequest[];
  readonly progress: KeyProgress | null;
  readonly wayOut: RelayWayOut;
};

/** The state of a board's people and places for its dialogs and notices, and the person's actions on them. */
export type PeopleModel = {
  /** Null until they have been read. */
  readonly facts: PeopleFacts | null;
  readonly hasFailed: boolean;
  /** The change of key that is under way. */
  readonly card: ChangeCard | null;
  /** Whether the person's own list of boards has the present key. */
  readonly list: ChangeFacts['list'];
  readonly listFailure: ListFailure | null;
  nameOf(person: string): string;
  onChange(listener: () => void): () => void;
  refresh(): Promise<void>;
  /** Begins a change. It goes on by itself, unless the keeper first has to read whom it leaves out. */
  start(change: KeeperChange): Promise<void>;
  /** Once they have read it. */
  send(): Promise<void>;
  retry(): Promise<void>;
  /** Tells whether nothing has changed. */
  cancel(): Promise<boolean>;
  forgetRefusal(): void;
  tryNow(): void;
  saveList(): Promise<void>;
};

/** Changes come in crowds: the facts are read once in this time at most, and more often while a change of key is on its way. */
const PAUSE_MS = 4_000;
const SHORT_PAUSE_MS = 1_000;
/** Some facts change with the time alone, as when the board no longer reads at a relay that it has left. */
const LOOK_AGAIN_MS = 60_000;
/** The list of boards is written by itself, in most cases. */
const LIST_IS_LATE_MS = 20_000;

/** The plan is handed back when the keeper has read it. */
type Begun = BegunChange & { readonly reviewed?: ReviewedPlan };

export function createPeopleModel(board: BoardOnScreen, { session, served }: ServedHere, life: Life): PeopleModel {
  const { boards, boardId } = board;
  const { database, clock, document } = boards;
  const { kept, standing } = served;
  const person = boards.person.pubkey;
  const changed = createListeners('people on a board');
  let facts: PeopleFacts | null = null;
  let hasFailed = false;
  let begun: Begun | null = null;
  let isSavingList = false;
  let listFailure: ListFailure | null = null;
  let unsavedSince: number | null = null;
  const inTurn = createTurns();
  let next: Promise<void> | null = null;
  let told = '';

  function nameOf(pubkey: string): string {
    const { memberNames } = session.snapshot();
    return pubkey === person && !memberNames[pubkey] ? YOU : personName(pubkey, memberNames);
  }

  async function read(): Promise<PeopleFacts> {
    const isListed = await session.turn(
      ['boards'],
      async ({ rows }) => (await rows.get('boards'))?.stash?.phase !== 'pending',
    );
    unsavedSince = isListed ? null : (unsavedSince ?? clock.steadyMs());
    return {
      people: await inspectBoardPeople(session, person),
      places: await inspectBoardEndpoints({ session, person, clock }),
      invite: kept && (await inspectInviteLink(database, boardId, person)),
      requests: (await kept?.approvals.waiting()) ?? [],
      progress: (await kept?.progress()) ?? null,
      wayOut: (await kept?.wayOut()) ?? { why: null },
    };
  }

  async function readNow(): Promise<void> {
    const before = facts?.progress;
    try {
      facts = await read();
      hasFailed = false;
    } catch (error) {
      hasFailed = true;
      if (session.current()) console.warn('boards: who is on one is not known:', error);
    }
    const now = facts?.progress;
    if (before && before.stage !== 'adopted' && now?.stage === 'adopted') {
      boards.announce(changeTexts(board.name, removedBy(now.change, nameOf)).doneSaid);
    }
    tell();
  }

  /** Reads the facts anew, one reading at a time. A caller gets what was stored when it called, or newer facts. */
  function refresh(): Promise<void> {
    next ??= inTurn(() => {
      next = null;
      return life.current() ? readNow() : undefined;
    });
    return next;
  }

  function tell(): void {
    // without a connection, the line below the board's name and the questions here say so
    const news = JSON.stringify([facts, hasFailed, model.card, model.list, listFailure, served.isOnline()]);
    if (news === told || !life.current()) return;
    told = news;
    changed.tell();
  }

  function begin(change: Begun | null): void {
    begun = change;
    tell();
  }

  /** Runs a step of a change. Its result counts only if the keeper has not cancelled the change meanwhile. */
  async function attempt(change: KeeperChange, work: () => Promise<ReviewedPlan | null>): Promise<void> {
    const own: Begun = { change };
    begin(own);
    try {
      const reviewed = await work();
      if (begun === own) begin(reviewed && { change, reviewed });
    } catch (error) {
      if (session.current()) console.warn('boards: the key is not changed:', error);
      if (begun === own) begin({ change, refusal: keeperRefusalReason(error) });
    }
    await refresh();
  }

  async function start(change: KeeperChange): Promise<void> {
    if (!kept || (begun && !begun.refusal)) return;
    await attempt(change, async () => {
      const plan = await kept.review(change);
      if (begun?.change !== change) return null;
      return hasToBeRead(plan) ? plan : kept.change(change, plan);
    });
  }

  async function cancel(): Promise<boolean> {
    const removed: Removed = model.card?.removed ?? null;
    begin(null);
    // what was confirmed a moment ago is stored by now
    const isOut = (await kept?.pending()) != null && !(await kept?.cancel());
    boards.announce(isOut ? TOO_LATE : cancelledText(removed));
    if (isOut) served.wake();
    await refresh();
    return !isOut;
  }

  async function saveList(): Promise<void> {
    if (isSavingList) return;
    const hasServer = boards.fileServers.length > 0 || (await readFileServers(database, person)).length > 0;
    isSavingList = hasServer;
    listFailure = hasServer ? null : 'no-server';
    tell();
    if (!hasServer) return;
    try {
      const entry = { session, person, recovery: boards.saved };
      await runAttempt(boards.person, (step) => saveBoardEntry(step, entry));
      boards.announce(`Your board list has ${boardName(board.name)}’s new key.`);
    } catch (error) {
      console.warn('boards: the list is not updated:', error);
      listFailure = listFailureOf(error);
    }
    isSavingList = false;
    await refresh();
  }

  const model: PeopleModel = {
    get facts() {
      return facts;
    },
    get hasFailed() {
      return hasFailed;
    },
    get card() {
      const { epoch, repair, isTooLarge } = standing.now;
      const isBlocked = epoch === 'stale-chain' || epoch === 'deep-loss';
      return keeperChangeCard({
        board: board.name,
        begun,
        progress: facts?.progress ?? null,
        block: isBlocked ? epoch : repair ? 'checking' : null,
        wayOut: facts?.wayOut ?? { why: null },
        list: model.list,
        needsServer: isTooLarge && facts?.places.servers.every(({ graceUntil }) => graceUntil !== undefined) === true,
        isOnline: served.isOnline(),
        nameOf,
      });
    },
    get list() {
      if (isSavingList) return 'saving';
      return unsavedSince !== null && clock.steadyMs() - unsavedSince >= LIST_IS_LATE_MS ? 'unsaved' : 'saved';
    },
    get listFailure() {
      return listFailure;
    },
    nameOf,
    onChange: changed.add,
    refresh,
    start,
    async send() {
      const { change, reviewed } = begun ?? {};
      if (kept && change && reviewed) await attempt(change, () => kept.change(change, reviewed));
    },
    async retry() {
      if (begun?.refusal) await start(begun.change);
    },
    cancel,
    forgetRefusal: () => begin(null),
    tryNow() {
      served.tryNow();
      void refresh();
    },
    saveList,
  };

  let lookedAt = Number.NEGATIVE_INFINITY;
  const timer = createTimer(clock, () => void look());

  async function look(): Promise<void> {
    // what has happened is told when the person can see it
    if (document.hidden) return;
    lookedAt = clock.steadyMs();
    await refresh();
    const mayBeLate = unsavedSince !== null && model.list === 'saved';
    if (life.current()) timer.setWithin(mayBeLate ? LIST_IS_LATE_MS : LOOK_AGAIN_MS);
  }

  function lookSoon(): void {
    const pause = model.card ? SHORT_PAUSE_MS : PAUSE_MS;
    timer.setWithin(Math.max(0, lookedAt + pause - clock.steadyMs()));
  }

  life.onClose(timer.stop);
  life.onClose(standing.onChange(tell));
  life.onClose(session.onChange(lookSoon));
  life.onClose(served.onLine(lookSoon));
  document.addEventListener('visibilitychange', lookSoon, { signal: life.signal });
  void look();
  return model;
}
