import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createDeviceStore, createSharedStore } from './stores.ts';

/** Records by their names. */
type Kept = Iterable<readonly [string, string]>;

/** For tests: the records that all people at a device share. */
export const deviceInMemory = (kept: Kept = []) => createDeviceStore(createMemoryStore(kept));

/** For tests: the records of one person. */
export const personInMemory = (kept: Kept = []) => createSharedStore(createMemoryStore(kept));
