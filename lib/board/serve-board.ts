import type { Clock } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { Lock } from '../flow/lock.ts';
import { keepClosed } from './epochs/closed-board.ts';
import { createEpochDuty } from './epochs/duty.ts';
import { createEpochWatch } from './epochs/epoch-watch.ts';
import { createGiveBackDuty } from './epochs/give-back.ts';
import { type KeptBoard, keepBoard } from './keep-board.ts';
import { giveUpBeatenChange } from './keeper/give-up-beaten.ts';
import { createMemberNoteStep } from './notes/own-note.ts';
import { receiveMemberNote } from './notes/receive-note.ts';
import { receiveRevocation } from './people/receive-revocation.ts';
import { createRevocationStep } from './people/send-revocations.ts';
import { createRelaysDuty } from './places/duty.ts';
import { type FoundBoard, findBoardOnRelay } from './places/find-board.ts';
import { createLookBackDuty } from './places/look-back.ts';
import { createMovingRelays } from './places/moving-relays.ts';
import type { BoardPerson, BoardRelays, BoardSession, BoardTurn } from './ports.ts';
import { startBoardFeed } from './receive/board-feed.ts';
import type { KnownBoard } from './relays/board-relays.ts';
import type { RelayPace } from './relays/budget.ts';
import { createKnownKeys } from './relays/known-board.ts';
import type { ReconcileResult } from './repair/reconcile.ts';
import { createRecovery, type RecoveryNeeds } from './repair/recover.ts';
import { startBoardEditSender } from './send/edit-sender.ts';
import { keepSnapshotFresh } from './snapshot/keep-fresh.ts';
import { readSnapshotOffThread } from './snapshot/read-off-thread.ts';
import { type StandingWatch, watchStanding } from './standing.ts';
import type { PlosketDatabase } from './store/open-database.ts';
import { createApprovalDuty } from './upkeep/approval-duty.ts';
import { type CallDuties, type DutyName, startDuties } from './upkeep/duties.ts';
import { createSignerAsks } from './upkeep/signer-asks.ts';

/*
 * A card, from a press on one screen to the other screen:
 *
 *   plosket/src/board/cards/quick-add.tsx   reads what the writer typed, and sends a command
 *   session/board-session.ts                runs the command as soon as no other step on the board is under way
 *   document/run-command.ts                 changes the document
 *   session/commit.ts                       stores the one edit that comes of it, in the outbox too
 *   send/edit-sender.ts                     hears of the edit, and waits a moment for others
 *   send/send-pass.ts                       sees to it that this device may send now, and runs the next steps
 *   send/batches.ts                         joins the edits that wait, and has them signed
 *   send/sign-update.ts                     cuts them into parts; each is sealed and signed
 *   send/serve-relay.ts                     publishes the parts on one relay until that gives them back
 *   receive/board-feed.ts                   hears each part on the other device
 *   receive/receive.ts                      checks its sender and date; what comes too early waits
 *   receive/apply.ts                        brings the edit into the other document
 *   session/board-view.ts                   tells the other screen
 *   plosket/src/board/board-page.tsx        draws the card
 */

export type ServeNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  /** A fraction below 1. */
  readonly random: () => number;
  readonly fetch: typeof fetch;
  /** Whether the browser reports a network. It reports none on a computer whose only relay runs on the same machine. */
  readonly isOnline: () => boolean;
  /** Whether the person can see the window. A program without a window answers for its person. */
  readonly isVisible: () => boolean;
  readonly lock: Lock;
  /** All boards of the page share one. */
  readonly pace: RelayPace;
  openRelays(addresses: readonly string[], board: KnownBoard): BoardRelays;
};

/** A board for which this device sends and receives. */
export type ServedBoard = {
  /** Looks again, as when the network has come or gone, or the window has come into sight or gone. */
  wake(): void;
  /** The same for a person who presses for it: their signer is asked anew. */
  tryNow(): void;
  /** Sends what waits, without the pause for further edits. */
  sendNow(): void;
  /** Whether the network is there, or a relay is being heard all the same. */
  isOnline(): boolean;
  /** Whether any relay of the board is being heard. */
  isHeard(): boolean;
  /** Calls the listener when a relay of the board has come or gone, or the network may have. Gives what ends it. */
  onLine(listener: () => void): () => void;
  /** Looks for the board on a relay that the person names, as when all known ones have closed down. */
  findOnRelay(address: string): Promise<FoundBoard>;
  readonly standing: Pick<StandingWatch, 'now' | 'onChange'>;
  /** Null unless this device keeps it. */
  readonly kept: KeptBoard | null;
};

const REPAIRS = {
  healthy: null,
  repairing: 'repairing',
  'waiting-snapshot': 'waiting-snapshot',
  w3: 'out-of-step',
} as const;

/** Sends and receives for an open board, until it closes. Gives null for a board that has ended or has no relays. */
export async function serveBoard(session: BoardSession, needs: ServeNeeds): Promise<ServedBoard | null> {
  const { person, database, clock, random, fetch, isOnline, isVisible, lock, pace, openRelays } = needs;
  const { ended } = session.snapshot();
  if (ended && ended.kind !== 'closed') return null;
  const { addresses, keys, isKeeper } = await readWhereabouts(session);
  if (addresses.length === 0) return null;
  const openAt = (places: readonly string[]) => openRelays(places, keys);
  if (ended) {
    keepClosed({ session, person, clock, pace, relays: openAt(addresses) });
    return null;
  }
  const relays = createMovingRelays(openAt, addresses);
  session.onClose(relays.close);

  const lines = createListeners('relays of a board');
  const feed = startBoardFeed({
    session,
    clock,
    relays,
    person: person.pubkey,
    onLine: lines.tell,
    hearOther: async (event, source) => {
      const { status } = await receiveMemberNote({ session, clock }, event, source);
      if (status !== 'refused') return status === 'stored';
      return (await receiveRevocation({ session, clock }, event, source)).status === 'stored';
    },
  });
  const standing = watchStanding({ session, database, clock });
  let call: CallDuties = () => {};
  const onNews = () => call('epoch', 'relays');
  const serving = {
    session,
    person,
    database,
    clock,
    relays,
    feed,
    epochs: createEpochWatch({ session, clock, relays, person: person.pubkey, onNews, onLine: lines.tell }),
    pace,
  };
  const isHeard = () => relays.addresses.some(feed.isCaughtUp);
  const isReachable = () => isOnline() || isHeard();
  const readSnapshot: RecoveryNeeds['readSnapshot'] = (input, signal) =>
    readSnapshotOffThread(input, { stored: relays.stored, fetch, clock, signal });
  const onRepair = ({ unrestored }: ReconcileResult) =>
    standing.show({ unrestored: standing.now.unrestored + unrestored });
  const recovery = createRecovery({
    ...serving,
    readSnapshot,
    onRepair,
    onCompared: ({ status }) => standing.show({ repair: REPAIRS[status] }),
  });
  const sender = startBoardEditSender({
    ...serving,
    isOnline: isReachable,
    recoverOwnClock: recovery.recoverOwnClock,
    repairs: [recovery.foldIds],
    afterwards: [createRevocationStep(serving), createMemberNoteStep(serving), recovery.keepInStep],
    onStatus(status) {
      if (status.state === 'held') console.warn('boards: edits wait:', status.hold.reason);
      if (status.state === 'sending') return;
      standing.show({ hold: status.state === 'held' ? status.hold : null });
      standing.count();
    },
  });
  session.onClose(sender.close);
  const lookForSnapshot = keepSnapshotFresh({
    ...serving,
    random,
    fetch,
    show: (isTooLarge) => standing.show({ isTooLarge }),
  });
  const moving = { ...serving, fetch, isOnline: isReachable, openRelays: openAt, isKeeper };
  /** Goes on under a new key: edits may leave again, and newcomers need another snapshot. */
  const goOn = () => {
    sender.wake();
    if (isKeeper) lookForSnapshot();
  };
  const entered = () => {
    goOn();
    call('relays', 'look back', 'keeper');
  };
  const askAgain = () => call('epoch', 'device approval');
  const signer = createSignerAsks({ person, clock, isVisible, askAgain });
  const epochDuty = createEpochDuty({
    ...serving,
    giveUpBeaten: giveUpBeatenChange,
    keys,
    readSnapshot,
    entered,
    onRepair,
    person: signer.person,
    mayAskSigner: signer.mayAsk,
    isSignerAsked: signer.isAsked,
    show: (epoch) => standing.show({ epoch }),
  });
  const approvalDuty = createApprovalDuty({
    session,
    database,
    clock,
    lock,
    signer,
    show: standing.show,
    approved: sender.wake,
  });
  const relaysDuty = createRelaysDuty({ ...moving, followed: sender.wake });
  const lookBackDuty = createLookBackDuty({ ...moving, found: () => call('relays') });
  const duties = [epochDuty, relaysDuty, lookBackDuty, createGiveBackDuty(serving), approvalDuty];
  const keeping = {
    ...moving,
    keys,
    entered: goOn,
    showCalledOff: (isCloseCalledOff: boolean) => standing.show({ isCloseCalledOff }),
    flush: sender.flushNow,
    call: (...names: readonly DutyName[]) => call(...names),
  };
  const own = isKeeper ? keepBoard(keeping) : null;
  if (own) duties.push(...own.duties);
  call = startDuties(duties, {
    life: session,
    clock,
    has: (need) => need !== 'online' || isReachable(),
    show: (epoch) => standing.show({ epoch }),
  });
  const wake = () => {
    sender.wake();
    signer.look();
    lines.tell();
    call('epoch', 'keeper', 'closing');
  };
  if (person.onReturn) session.onClose(person.onReturn(signer.returned));
  return {
    wake,
    tryNow() {
      signer.tryNow();
      wake();
    },
    sendNow: sender.wake,
    async findOnRelay(address) {
      const found = await findBoardOnRelay(
        { session, person, clock, fetch, signal: session.signal, openRelays: openAt },
        address,
      );
      call('epoch', 'relays');
      return found;
    },
    isOnline: isReachable,
    isHeard,
    onLine: lines.add,
    standing,
    kept: own?.kept ?? null,
  };
}

/** Reads on which relays the board lies, and the keys by which its events are told from strangers' ones. */
async function readWhereabouts({ boardId, turn }: BoardSession) {
  const read = async ({ rows }: BoardTurn) => ({
    relays: await rows.all('relays'),
    epochs: await rows.all('epochs'),
    isKeeper: (await rows.get('keeper')) !== undefined,
  });
  const { relays, epochs, isKeeper } = await turn(['epochs', 'keeper', 'relays'], read, { mayHaveEnded: true });
  const keys = createKnownKeys(boardId);
  for (const epoch of epochs) keys.learn(epoch.keys);
  return { addresses: relays.map(({ relay }) => relay), keys, isKeeper };
}
