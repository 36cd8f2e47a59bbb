import { saveBoardEntry } from '../../../lib/board/people/saved-entry.ts';
import type { BoardPerson, BoardSession } from '../../../lib/board/ports.ts';
import { canonicalEndpoint } from '../../../lib/board/record/endpoints.ts';
import { createRecoveryAccess, type RecoveryAccess } from '../../../lib/board/saved-list/recovery-access.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { OpenBoardRelays } from './network.ts';

export type SavedBoardsNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  readonly openRelays: OpenBoardRelays;
  /** Where the list lies. */
  readonly relays: readonly string[];
  readonly fileServers: readonly string[];
};

/** The person's own list of their boards. With it, they find these on another computer. */
export type SavedBoards = Pick<RecoveryAccess, 'read' | 'sync'> & {
  /** Writes the board there whenever it has a new key or lies elsewhere, until its session closes. */
  keep(session: BoardSession): void;
};

const LOOK_MS = 10_000;
const LONGEST_WITHOUT_NAME_MS = 30_000;
/** The signer may have been asked, and have refused. */
const AFTER_FAILURE_MS = 600_000;

/** Ends with the person. Connects once there is something to read or to write. */
export function openSavedBoards(needs: SavedBoardsNeeds): SavedBoards {
  const { person, database, clock, lock, fetch, openRelays, relays: addresses, fileServers } = needs;
  let opened: RecoveryAccess | null = null;

  function access(): RecoveryAccess {
    if (opened) return opened;
    const relays = openRelays(addresses);
    const servers = fileServers.flatMap((address) => canonicalEndpoint(address, 'server') ?? []);
    const recovery = createRecoveryAccess({ person, database, clock, lock, relays, fetch, servers });
    person.signal.addEventListener('abort', () => {
      recovery.close();
      relays.close();
    });
    opened = recovery;
    return recovery;
  }

  const recovery: Pick<RecoveryAccess, 'read' | 'sync'> = {
    read: (attempt) => access().read(attempt),
    sync: (attempt, list) => access().sync(attempt, list),
  };

  return {
    ...recovery,
    keep(session) {
      let isBusy = false;
      let waitsUntil = 0;

      async function look(): Promise<void> {
        if (isBusy || clock.steadyMs() < waitsUntil) return;
        isBusy = true;
        try {
          const entry = { session, person: person.pubkey, recovery };
          await runAttempt(person, (attempt) => saveBoardEntry(attempt, entry));
        } catch (error) {
          waitsUntil = clock.steadyMs() + AFTER_FAILURE_MS;
          if (session.current()) console.warn('boards: one is not in the list of its person yet:', error);
        }
        isBusy = false;
      }
      void untilNamed(session, clock).then(() => {
        if (!session.current()) return;
        session.onClose(every(clock, LOOK_MS, () => void look()));
        void look();
      });
    },
  };
}

/** What a board is called comes with its content, a while after somebody has joined. */
const untilNamed = ({ subscribe }: BoardSession, clock: Clock): Promise<void> =>
  new Promise((resolve) => {
    clock.later(resolve, LONGEST_WITHOUT_NAME_MS);
    const stop = subscribe(({ name }) => {
      if (!name) return;
      resolve();
      queueMicrotask(() => stop());
    });
  });
