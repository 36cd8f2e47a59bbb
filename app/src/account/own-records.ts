import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { unlessSealed } from '../records/records.ts';
import { createDeviceStore, createSharedStore, type PersonStore } from '../records/stores.ts';
import { openAccountRecords, prepareOwnRecords } from '../records/take-over-rooms.ts';
import type { AccountContext } from './account-context.ts';

/** Set once this device keeps several personas. From then on each account has its rooms to itself. */
export const PERSONAS_IN_USE = 'quendle.personas.v1';

/** The records of the acting person: rooms, keys, unsent messages and the name. */
export interface OwnRecords {
  /**
   * The acting person's records: the same object as long as the same person acts. Work that began for one person ends in that
   * person's records.
   */
  current(): PersonStore;
  /** The records of one persona, whether or not it acts here now. */
  of(pubkey: string): PersonStore;
  readonly arePersonal: boolean;
  /** Gives each account its own from now on. The account that is here takes along what it sees. */
  makePersonal(): void;
}

export function createOwnRecords(storage: KeyValueStore, account: Pick<AccountContext, 'remembered'>): OwnRecords {
  const [device, shared] = [createDeviceStore(storage), createSharedStore(storage)];
  const opened = new Map<string, PersonStore>();
  // nothing else is ever written there: a record that cannot be read says it, too
  const arePersonal = () => unlessSealed(() => device.get(PERSONAS_IN_USE) === '1', true);

  function recordsOf(pubkey: string): PersonStore {
    const records = opened.get(pubkey) ?? openAccountRecords(storage, pubkey);
    opened.set(pubkey, records);
    return records;
  }

  return {
    current: () => (account.remembered && arePersonal() ? recordsOf(account.remembered.pubkey) : shared),
    of: (pubkey) => (arePersonal() ? recordsOf(pubkey) : shared),
    get arePersonal() {
      return arePersonal();
    },
    makePersonal() {
      if (arePersonal()) return;
      const pubkey = account.remembered?.pubkey ?? null;
      // first, so that a program that ends in between has lost nothing
      prepareOwnRecords(storage, pubkey);
      device.set(PERSONAS_IN_USE, '1');
      if (pubkey) recordsOf(pubkey);
    },
  };
}
