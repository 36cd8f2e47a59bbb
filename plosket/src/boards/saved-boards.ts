import { saveBoardEntry } from '../../../lib/board/people/saved-entry.ts';
import type { BoardPerson, BoardRelays, BoardSession } from '../../../lib/board/ports.ts';
import { canonicalEndpoint } from '../../../lib/board/record/endpoints.ts';
import { lookAfterSavedList } from '../../../lib/board/saved-list/daily-look.ts';
import { createRecoveryAccess, type RecoveryAccess } from '../../../lib/board/saved-list/recovery-access.ts';
import { readFileServers } from '../../../lib/board/store/boards-here.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, every, pause } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { OpenBoardRelays } from './network.ts';
import { untilNamed } from './until-board.ts';

export type SavedBoardsNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  readonly openRelays: OpenBoardRelays;
  /** Where the list lies. */
  readonly relays: readonly string[];
  /** The servers that keep the list as long as the person has chosen none. */
  readonly fileServers: readonly string[];
};

type SavedList = Omit<RecoveryAccess, 'close'>;

/** The person's own list of their boards. With it, they find these on another computer. */
export type SavedBoards = SavedList & {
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
  let relays: BoardRelays | null = null;
  let opened: { readonly at: string; readonly recovery: RecoveryAccess } | null = null;
  person.signal.addEventListener('abort', () => {
    opened?.recovery.close();
    relays?.close();
  });

  /** The person may have chosen other servers since the last time. */
  async function access(attempt: Attempt): Promise<RecoveryAccess> {
    const chosen = await attempt.step(() => readFileServers(database, person.pubkey));
    const servers = (chosen.length > 0 ? chosen : fileServers).flatMap(
      (address) => canonicalEndpoint(address, 'server') ?? [],
    );
    const at = servers.join(' ');
    if (opened?.at === at) return opened.recovery;
    opened?.recovery.close();
    relays ??= openRelays(addresses);
    const recovery = createRecoveryAccess({ person, database, clock, lock, relays, fetch, servers });
    opened = { at, recovery };
    return recovery;
  }

  const recovery: SavedList = {
    read: async (attempt) => (await access(attempt)).read(attempt),
    sync: async (attempt, list, hearOfSilence) => (await access(attempt)).sync(attempt, list, hearOfSilence),
    saveDeviceLabel: async (attempt, label) => (await access(attempt)).saveDeviceLabel(attempt, label),
    lookAfter: async (attempt) => (await access(attempt)).lookAfter(attempt),
  };
  lookAfterSavedList({ person, database, clock, recovery });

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
      void Promise.race([untilNamed(session), pause(clock, LONGEST_WITHOUT_NAME_MS)]).then(() => {
        if (!session.current()) return;
        session.onClose(every(clock, LOOK_MS, () => void look()));
        void look();
      });
    },
  };
}
