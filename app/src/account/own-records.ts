import { accountRecords } from '../records/account-stores.ts';
import type { DeviceStore, PersonStore } from '../records/stores.ts';
import { copySharedRecords, openAccountRecords } from '../records/take-over-rooms.ts';
import type { AccountContext } from './account-context.ts';

/** Set once this device keeps several personas. From then on each account has its rooms to itself. */
const IN_USE = 'quendle.personas.v1';

/** The records of whoever acts here: rooms, keys, unsent messages and the name. */
export interface OwnRecords {
  /** The same object as long as the same person acts. Work that began for one person ends in that person's records. */
  current(): PersonStore;
  /** The records of another persona, to read how they call themselves. */
  of(pubkey: string): PersonStore;
  readonly arePersonal: boolean;
  /** Gives each account its own from now on. The account that is here takes along what it sees. */
  makePersonal(): void;
}

export function createOwnRecords(device: DeviceStore, account: Pick<AccountContext, 'remembered'>): OwnRecords {
  const opened = new Map<string, PersonStore>();
  const arePersonal = () => device.get(IN_USE) === '1';

  function recordsOf(pubkey: string): PersonStore {
    const records = opened.get(pubkey) ?? openAccountRecords(device, pubkey);
    opened.set(pubkey, records);
    return records;
  }

  return {
    current: () => (account.remembered && arePersonal() ? recordsOf(account.remembered.pubkey) : device),
    of: (pubkey) => (arePersonal() ? recordsOf(pubkey) : device),
    get arePersonal() {
      return arePersonal();
    },
    makePersonal() {
      if (arePersonal()) return;
      const pubkey = account.remembered?.pubkey;
      // first, so that a program that ends in between has lost nothing
      if (pubkey) copySharedRecords(device, accountRecords(device, pubkey));
      device.set(IN_USE, '1');
      if (pubkey) recordsOf(pubkey);
    },
  };
}
