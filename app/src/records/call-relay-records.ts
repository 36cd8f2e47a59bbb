import { type CallAccess, readCallAccess } from '../../../lib/call-relay-node/call-access.ts';
import { isHexKey, isRecord } from '../../../lib/check.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** What this device keeps of the call-relay nodes that rooms use. Each entry begins with the person's key in the room. */

const ACCESS = 'quendle.wirrel-rooms.v1';
const SHARES = 'quendle.wirrel-share.v1';
const CONSENTS = 'quendle.wirrel-consent.v1';
const MOST_ROOMS = 64;
const MOST_PAIRS = 256;

const pairOf = (participant: string, other: string) => `${participant}:${other}`;
const isPair = (value: unknown): value is string =>
  typeof value === 'string' && value.split(':').length === 2 && value.split(':').every(isHexKey);

const readPairs = (value: unknown): readonly string[] =>
  Array.isArray(value) ? [...new Set(value.filter(isPair))].slice(-MOST_PAIRS) : [];

const pairsIn = (store: PersonStore, record: string) => readRecord(store, record, readPairs) ?? [];

function setPair(store: PersonStore, record: string, pair: string, isOn: boolean): void {
  const others = pairsIn(store, record).filter((each) => each !== pair);
  const pairs = isOn ? [...others, pair].slice(-MOST_PAIRS) : others;
  if (pairs.length > 0) writeRecord(store, record, pairs);
  else if (store.get(record) !== null) store.remove(record);
}

/** Whether the person lends their relay to a room that another member made. */
export const sharesRelay = (store: PersonStore, roomId: string, participant: string): boolean =>
  pairsIn(store, SHARES).includes(pairOf(participant, roomId));

export const chooseRelayShare = (store: PersonStore, roomId: string, participant: string, isOn: boolean): void =>
  setPair(store, SHARES, pairOf(participant, roomId), isOn);

/** Whether the relay of this host may learn where the person is, though they hide it from others. */
export const trustsRelayOf = (store: PersonStore, participant: string, host: string): boolean =>
  pairsIn(store, CONSENTS).includes(pairOf(participant, host));

export const trustRelayOf = (store: PersonStore, participant: string, host: string): void =>
  setPair(store, CONSENTS, pairOf(participant, host), true);

type Accesses = ReadonlyMap<string, CallAccess>;

const readAccesses = (value: unknown): Accesses =>
  new Map(
    Object.entries(isRecord(value) ? value : {})
      .slice(0, MOST_ROOMS)
      .flatMap(([pair, access]) => {
        const sound = isPair(pair) ? readCallAccess(access) : null;
        return sound ? [[pair, sound] as const] : [];
      }),
  );

const accessesIn = (store: PersonStore): Accesses => readRecord(store, ACCESS, readAccesses) ?? new Map();

/** The relay access that a room used at the last visit. `now` is in whole seconds. */
export function keptRelayAccess(
  store: PersonStore,
  roomId: string,
  participant: string,
  now: number,
): CallAccess | null {
  const access = accessesIn(store).get(pairOf(participant, roomId));
  return access && access.expiresAt > now ? access : null;
}

export function keepRelayAccess(store: PersonStore, roomId: string, participant: string, access: CallAccess): void {
  const all = [...new Map(accessesIn(store)).set(pairOf(participant, roomId), access)];
  writeAccesses(store, all.sort(([, a], [, b]) => b.expiresAt - a.expiresAt).slice(0, MOST_ROOMS));
}

function writeAccesses(store: PersonStore, accesses: readonly (readonly [string, CallAccess])[]): void {
  if (accesses.length > 0) writeRecord(store, ACCESS, Object.fromEntries(accesses));
  else if (store.get(ACCESS) !== null) store.remove(ACCESS);
}

/** Removes a room that is forgotten here. */
export function forgetRoomRelay(store: PersonStore, roomId: string): void {
  const isOf = (pair: string) => pair.endsWith(`:${roomId}`);
  for (const pair of pairsIn(store, SHARES).filter(isOf)) setPair(store, SHARES, pair, false);
  const accesses = [...accessesIn(store)];
  const others = accesses.filter(([pair]) => !isOf(pair));
  if (others.length < accesses.length) writeAccesses(store, others);
}
