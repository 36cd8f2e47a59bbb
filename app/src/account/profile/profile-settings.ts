import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { DeviceStore } from '../../records/stores.ts';

/** What the person lets this device ask about people in public. */
export interface LookupSettings {
  /** On until the person switches it off, and off when the choice cannot be read. */
  readonly profiles: boolean;
  /** Whether domains are asked about their people. Off until the person switches it on. */
  readonly addresses: boolean;
  chooseProfiles(on: boolean): void;
  chooseAddresses(on: boolean): void;
  listen(listener: () => void): () => void;
}

const PROFILES = 'quendle.profiles.enabled';
const ADDRESSES = 'quendle.nip05.verify';

export function createLookupSettings(store: DeviceStore): LookupSettings {
  const listeners = createListeners('lookup settings');

  function read(key: string, absent: string): boolean {
    try {
      return (store.get(key) ?? absent) === 'true';
    } catch {
      return false;
    }
  }

  const choose = (key: string) => (on: boolean) => {
    store.set(key, String(on));
    listeners.tell();
  };

  return {
    get profiles() {
      return read(PROFILES, 'true');
    },
    get addresses() {
      return read(ADDRESSES, 'false');
    },
    chooseProfiles: choose(PROFILES),
    chooseAddresses: choose(ADDRESSES),
    listen: listeners.add,
  };
}
