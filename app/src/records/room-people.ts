/*
 * Keeps one record for each room of the people and devices seen there, and checks it when it is
 * read back. Writing looks at the stored record first, so that an older epoch does not replace a
 * newer one. A device is stored as its credential and time alone, and reading derives its key and
 * participant from the credential.
 */
import { isFiniteNumber, isHexKey, isHexKeyInAnyCase, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { readEvent, tagValue } from '../../../lib/nostr/event.ts';
import type { KeptPeople, KeptPerson } from '../../../lib/session/session-options.ts';
import { readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The people whom this device has seen in a room. Those who only read are known by nothing else once the room was closed. */

const PEOPLE = 'quendle.room-people.v1.';

type KeptDevice = KeptPeople['devices'][number];

export const readRoomPeople = (store: PersonStore, roomId: string): KeptPeople | null =>
  unlessSealed(() => readRecord(store, PEOPLE + roomId, readPeople), null);

/** Another window may have a newer key of the room already: then its people stay. */
export function keepRoomPeople(store: PersonStore, roomId: string, kept: KeptPeople): void {
  const stored = readRoomPeople(store, roomId);
  // With epoch 3 stored, 2 is dropped, while another 3 replaces the whole record: nothing is
  // merged.
  if (stored && stored.epoch > kept.epoch) return;
  const devices = kept.devices.map(({ credential, seen }) => ({ credential, seen }));
  writeRecord(store, PEOPLE + roomId, { ...kept, devices });
}

function readPeople(value: unknown): KeptPeople | null {
  if (!isRecord(value) || !isWholeNumber(value.epoch) || !isHexKey(value.keyId)) return null;
  const { epoch, keyId, people, devices } = value;
  if (!Array.isArray(people) || !Array.isArray(devices)) return null;
  // A damaged entry drops out alone, whereas a damaged epoch, key id or list costs the whole
  // record.
  return {
    epoch,
    keyId,
    people: people.flatMap((each) => readPerson(each) ?? []),
    devices: devices.flatMap((each) => readDevice(each) ?? []),
  };
}

function readPerson(value: unknown): KeptPerson | null {
  if (!isRecord(value) || !isHexKey(value.participant) || !isFiniteNumber(value.nameAt)) return null;
  const { participant, name, nameAt, hasKey } = value;
  return { participant, name: typeof name === 'string' ? name : null, nameAt, hasKey: hasKey === true };
}

function readDevice(value: unknown): KeptDevice | null {
  const credential = isRecord(value) ? readEvent(value.credential) : null;
  const device = credential && tagValue(credential, 'device');
  // The record check is repeated because the one above does not narrow the type of `value` here.
  if (!isRecord(value) || !credential || !isHexKeyInAnyCase(device) || !isFiniteNumber(value.seen)) return null;
  // The tag may come in either case, so one spelling is given out.
  return { device: device.toLowerCase(), participant: credential.pubkey, credential, seen: value.seen };
}
