import { part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { pageAround } from '../open/person-parts.ts';
import { keepDeletingFiles } from './deleting/delete-files.ts';
import { createUploadHolds } from './group-storage/upload-holds.ts';

/** Files that wait until their group's computers take them. */
export const uploadHolds = part('files that wait', (person: Person) => {
  const holds = createUploadHolds();
  person.onClose(() => holds.keepThoseOf(() => false));
  return holds;
});

/** Those that servers have not deleted yet. */
export function filesToDelete(person: Person): void {
  const { window, lock, clock } = pageAround.of(person);
  const fetch: typeof window.fetch = (...request) => window.fetch(...request);
  person.onClose(keepDeletingFiles({ store: person.records, lock, clock, fetch }));
}
