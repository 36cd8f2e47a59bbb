import { deleteDB } from 'idb';
import type { Clock } from '../../../lib/flow/clock.ts';
import { ARCHIVE_DATABASE } from './archive-database.ts';

/** Windows of this program let go at once. One that does not may be an older one, or stuck. */
const LONGEST_WAIT_MS = 10_000;

/** Tells whether everything that was kept of any room is gone from this device. */
export const deleteRoomArchive = (clock: Clock): Promise<boolean> =>
  new Promise((resolve) => {
    const blocked = () => void clock.later(() => resolve(false), LONGEST_WAIT_MS);
    deleteDB(ARCHIVE_DATABASE, { blocked }).then(
      () => resolve(true),
      (error) => {
        console.warn('The room archive could not be deleted:', error);
        resolve(false);
      },
    );
  });
