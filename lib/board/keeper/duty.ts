import type { Duty, DutyResult } from '../upkeep/duties.ts';
import { completeKeeperRekey } from './after-win.ts';
import { type PublishNeeds, publishKeeperRekey } from './publish.ts';

/** The wait for a change of which another part tells this duty. */
const NOTHING_TO_DO_MS = 3_600_000;

/** Goes on with whatever the keeper has begun, until all relays have it. To be called when there is something new. */
export const createKeeperDuty = (needs: PublishNeeds & { adopted(): void }): Duty => ({
  name: 'keeper',
  needs: ['online'],
  lane: 'keeper',
  async run(): Promise<DutyResult> {
    const published = await publishKeeperRekey(needs);
    if (published.status === 'not-reached') return { again: published.retryAfterMs };
    if (published.status === 'lost') return { again: NOTHING_TO_DO_MS, show: 'change-held' };
    if (published.status === 'adopted') {
      needs.adopted();
      return { again: 0, show: null };
    }
    const completed = await completeKeeperRekey(needs);
    if (completed.status === 'lost-after-adoption') return { again: NOTHING_TO_DO_MS, show: 'change-held' };
    return { again: completed.status === 'pending' ? completed.retryAfterMs : NOTHING_TO_DO_MS };
  },
});
