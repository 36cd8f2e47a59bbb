import { isHexKey } from '../../../lib/check.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The people whom this person has invited to a room by name, the last one last. */

const PREFIX = 'quendle.invited.v1.';
const MOST = 200;

const readPeople = (value: unknown): readonly string[] | null =>
  Array.isArray(value) && value.every(isHexKey) ? value : null;

export const invitedPeople = (store: PersonStore, roomId: string): readonly string[] =>
  readRecord(store, PREFIX + roomId, readPeople) ?? [];

export function noteInvited(store: PersonStore, roomId: string, participant: string): void {
  const others = invitedPeople(store, roomId).filter((each) => each !== participant);
  writeRecord(store, PREFIX + roomId, [...others, participant].slice(-MOST));
}
