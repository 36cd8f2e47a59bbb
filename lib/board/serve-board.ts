import type { Clock } from '../flow/clock.ts';
import { createEpochWatch } from './epochs/epoch-watch.ts';
import { createKeeperDuty } from './keeper/duty.ts';
import { createMemberNoteStep } from './notes/own-note.ts';
import { receiveMemberNote } from './notes/receive-note.ts';
import { receiveRevocation } from './people/receive-revocation.ts';
import { createRevocationStep } from './people/send-revocations.ts';
import { createRelaysDuty } from './places/duty.ts';
import { createMovingRelays } from './places/moving-relays.ts';
import type { BoardPerson, BoardRelays, BoardSession } from './ports.ts';
import { startBoardFeed } from './receive/board-feed.ts';
import type { KnownBoard } from './relays/board-relays.ts';
import { createKnownKeys } from './relays/known-board.ts';
import { createRecovery } from './repair/recover.ts';
import { createRelayPace } from './send/budget.ts';
import { startBoardEditSender } from './send/edit-sender.ts';
import { keepSnapshotFresh } from './snapshot/keep-fresh.ts';
import { readSnapshotOffThread } from './snapshot/read-off-thread.ts';
import type { PlosketDatabase } from './store/open-database.ts';
import { startDuties } from './upkeep/duties.ts';

export type ServeNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  /** A fraction below 1. */
  readonly random: () => number;
  readonly fetch: typeof fetch;
  /** What the engine says. It is wrong on a computer that has only itself. */
  readonly isOnline: () => boolean;
  openRelays(addresses: readonly string[], board: KnownBoard): BoardRelays;
};

/** Sends and receives for an open board, until it closes. Gives what asks it to look again, as when the network is back. */
export async function serveBoard(session: BoardSession, needs: ServeNeeds): Promise<() => void> {
  const { person, database, clock, random, fetch, isOnline, openRelays } = needs;
  const { addresses, keys, isKeeper } = await readWhereabouts(session);
  if (addresses.length === 0) return () => {};
  const openAt = (places: readonly string[]) => openRelays(places, keys);
  const relays = createMovingRelays(openAt, addresses);
  session.onClose(relays.close);

  const feed = startBoardFeed({
    session,
    clock,
    relays,
    person: person.pubkey,
    hearOther: async (event, source) => {
      const { status } = await receiveMemberNote({ session, clock }, event, source);
      if (status !== 'refused') return status === 'stored';
      return (await receiveRevocation({ session, clock }, event, source)).status === 'stored';
    },
  });
  const serving = {
    session,
    person,
    database,
    clock,
    relays,
    feed,
    epochs: createEpochWatch({ session, clock, relays, person: person.pubkey }),
    pace: createRelayPace(clock),
  };
  const isReachable = () => isOnline() || addresses.some(feed.isCaughtUp);
  const recovery = createRecovery({
    ...serving,
    readSnapshot: (input, signal) => readSnapshotOffThread(input, { stored: relays.stored, fetch, clock, signal }),
  });
  const sender = startBoardEditSender({
    ...serving,
    isOnline: isReachable,
    recoverOwnClock: recovery.recoverOwnClock,
    repairs: [recovery.foldIds],
    afterwards: [createRevocationStep(serving), createMemberNoteStep(serving), recovery.keepInStep],
    onStatus(status) {
      if (status.state === 'held') console.warn('boards: edits wait:', status.reason);
    },
  });
  session.onClose(sender.close);
  keepSnapshotFresh({ ...serving, random, fetch });
  const moving = { ...serving, fetch, isOnline: isReachable, openRelays: openAt, isKeeper };
  const duties = [createRelaysDuty(moving)];
  if (isKeeper) duties.push(createKeeperDuty({ ...serving, keys, isOnline: isReachable }));
  const call = startDuties(duties, {
    life: session,
    clock,
    has: (need) => need !== 'online' || isReachable(),
    show() {},
  });
  return () => {
    sender.wake();
    call('keeper');
  };
}

/** On which relays the board lies, and how its events are told from those of strangers. */
async function readWhereabouts({ boardId, turn }: BoardSession) {
  const { relays, epochs, isKeeper } = await turn(['epochs', 'keeper', 'relays'], async ({ rows }) => ({
    relays: await rows.all('relays'),
    epochs: await rows.all('epochs'),
    isKeeper: (await rows.get('keeper')) !== undefined,
  }));
  const keys = createKnownKeys(boardId);
  for (const epoch of epochs) keys.learn(epoch.keys);
  return { addresses: relays.map(({ relay }) => relay), keys, isKeeper };
}
