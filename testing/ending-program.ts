import type { KeyValueStore } from '../lib/storage/key-value-store.ts';

/** What a program keeps on its device, which may end in the middle of something: what it would write then is not there. */
export function createEndingProgram(device: KeyValueStore) {
  let writesLeft = Number.POSITIVE_INFINITY;
  const write = (change: () => void) => {
    if (writesLeft-- <= 0) throw new Error('The program has ended.');
    change();
  };
  const storage: KeyValueStore = {
    ...device,
    set: (key, text) => write(() => device.set(key, text)),
    remove: (key) => write(() => device.remove(key)),
  };
  return {
    storage,
    isOn: () => writesLeft > 0,
    endsAfter(writes: number) {
      writesLeft = writes;
    },
  };
}
