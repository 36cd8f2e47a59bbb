/*
 * Publishes a board the person owns, as one attempt bound to that person. The caller hands over
 * the session and the services, and these go on to publishOwnedBoard nearly unchanged. Only the
 * list's sync is wrapped on the way, to carry the caller's listener. Nothing is caught here, so a
 * rejected attempt reaches whoever called.
 */
import { publishOwnedBoard } from '../../../lib/board/create/publish.ts';
import type { BoardPerson, BoardSession } from '../../../lib/board/ports.ts';
import type { RelayPace } from '../../../lib/board/relays/budget.ts';
import type { HearOfSilence } from '../../../lib/board/saved-list/sync.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { OpenBoardRelays } from './network.ts';
import type { SavedBoards } from './saved-boards.ts';

export type SharingNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  readonly openRelays: OpenBoardRelays;
  readonly pace: RelayPace;
  readonly saved: Pick<SavedBoards, 'sync'>;
};

type Sharing = {
  /** Takes the place of the board's own relays. */
  readonly chosenRelay?: string | undefined;
  readonly hearOfSilence?: HearOfSilence;
};

/** Puts a board that only this device has on its relays, and its keys into the person's list. */
export async function shareBoard(
  session: BoardSession,
  needs: SharingNeeds,
  { chosenRelay, hearOfSilence }: Sharing = {},
): Promise<void> {
  const { person, database, clock, lock, fetch, openRelays, pace, saved } = needs;
  // publishOwnedBoard gets a sync of two arguments, and the listener is bound here as the third.
  // Without one in the options, undefined is passed on. Only sync is needed of the saved list, so
  // a caller can supply just that.
  const recovery: Pick<SavedBoards, 'sync'> = { sync: (attempt, list) => saved.sync(attempt, list, hearOfSilence) };
  await runAttempt(person, (attempt) =>
    publishOwnedBoard(attempt, {
      session,
      person,
      database,
      clock,
      lock,
      fetch,
      recovery,
      openRelays,
      chosenRelay,
      pace,
    }),
  );
}
