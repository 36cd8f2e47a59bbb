import type { Clock } from '../../../lib/flow/clock.ts';
import { eraseDevice, isBeingForgotten } from '../../../lib/storage/erase-device.ts';
import { HELD_WHILE_OPEN } from '../../../lib/storage/open-windows.ts';
import { showInPlace } from '../../../lib/ui/in-place.ts';
import { ARCHIVE_DATABASE } from '../archive/archive-database.ts';

const TITLE = 'This browser is not forgotten yet';
const OTHER_WINDOW = 'Another window of Quendle is still open and does not answer. Close it, then try again.';
const HISTORY_STAYED =
  'The history of your rooms could not be removed. Close all other windows of Quendle, then try again.';
const SOMETHING_STAYED =
  'Some of what Quendle kept could not be removed. Close all its other windows, and check that the disk has space left. Then ' +
  'try again.';

const PATIENCE_MS = 8000;

/**
 * For a page that finds the mark: it removes what this browser keeps before it opens anything, and then begins anew. As long as
 * something stays, all that people can do here is to try again.
 */
export async function finishForgetting(window: Window, clock: Clock): Promise<void> {
  const { location, sessionStorage } = window;
  const again = () => location.reload();
  showInPlace(window, { title: 'Forgetting this browser…' });
  // the records that this window had to itself
  sessionStorage.clear();
  window.addEventListener('storage', () => isBeingForgotten() || again());
  const problem = await oneAtATime(window, async () => {
    if (!isBeingForgotten()) return null;
    const stayed = await eraseDevice(clock);
    if (stayed.length === 0) return null;
    return stayed.includes(ARCHIVE_DATABASE) ? HISTORY_STAYED : SOMETHING_STAYED;
  });
  if (problem === null) again();
  else showInPlace(window, { title: TITLE, words: problem, again });
}

/** Waits until no page is open. */
async function oneAtATime({ navigator }: Window, work: () => Promise<string | null>): Promise<string | null> {
  if (!navigator.locks) return work();
  const signal = AbortSignal.timeout(PATIENCE_MS);
  try {
    return await navigator.locks.request(HELD_WHILE_OPEN[0], { signal }, work);
  } catch (error) {
    if (!signal.aborted) throw error;
    return OTHER_WINDOW;
  }
}
