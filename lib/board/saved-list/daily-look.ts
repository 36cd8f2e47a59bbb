import { isWholeNumber } from '../../check.ts';
import { runAttempt } from '../../flow/attempt.ts';
import { type Clock, every, nowSeconds } from '../../flow/clock.ts';
import type { BoardPerson } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { lookedId, readStashJournal } from './journal.ts';
import type { RecoveryAccess } from './recovery-access.ts';

type LookNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly recovery: Pick<RecoveryAccess, 'lookAfter'>;
};

const DAY_SECONDS = 24 * 60 * 60;
const LOOK_MS = 3_600_000;

/** Looks once a day whether the person's saved list is still where they would look for it. Ends with the person. */
export function lookAfterSavedList({ person, database, clock, recovery }: LookNeeds): void {
  const id = lookedId(person.pubkey);

  async function look(): Promise<void> {
    try {
      const now = nowSeconds(clock);
      const at = (await database.read(['device'], ({ device }) => device.get(id)))?.at;
      // the clock may have been set back
      if (isWholeNumber(at) && Math.abs(now - at) < DAY_SECONDS) return;
      const { observed, pending } = await readStashJournal(database, person.pubkey);
      // nothing was saved from here, so there is no reason to connect
      if (!observed && !pending) return;
      await runAttempt(person, async (attempt) => {
        await recovery.lookAfter(attempt);
        await attempt.step(() => database.write(['device'], ({ device }) => device.put({ id, at: now })));
      });
    } catch (error) {
      if (person.current()) console.warn('boards: the saved list could not be looked after:', error);
    }
  }

  person.signal.addEventListener(
    'abort',
    every(clock, LOOK_MS, () => void look()),
  );
  void look();
}
