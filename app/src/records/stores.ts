import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';

/** What everybody at this device shares: settings, and who was here last. */
export type DeviceStore = KeyValueStore;

/** What one person keeps here: rooms, keys, unsent messages. */
export type PersonStore = KeyValueStore;
