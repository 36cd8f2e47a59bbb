import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createDeviceStore, createSharedStore } from './stores.ts';

/** Records by their names. */
type Kept = Iterable<readonly [string, string]>;

/** For tests: what everybody at a device shares. */
export const deviceInMemory = (kept: Kept = []) => createDeviceStore(createMemoryStore(kept));

/** For tests: what one person keeps. */
export const personInMemory = (kept: Kept = []) => createSharedStore(createMemoryStore(kept));
