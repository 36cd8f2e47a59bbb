import { isHexKey } from '../../check.ts';
import { fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { InvalidVaultError, type PersonaTransaction, type PersonaView } from '../custody/types.ts';
import { areDistinct, listOf } from '../formats/shape.ts';
import { MlsRoomError } from './room-error.ts';
import { encodeRoomRecord, type MlsRoomRecord, readRoomRecord } from './room-record.ts';

/** A person's groups, in the order in which they came. */

const MOST_ROOMS = 60;
const LIST_ID = toHex(utf8('quendle.mls-rooms.v1'));
const idOf = (session: string): string => toHex(utf8(`quendle.mls-room.v1:${session}`));

const isRoomList = listOf(MOST_ROOMS, isHexKey);

export async function listMlsRooms(view: PersonaView): Promise<readonly string[]> {
  const bytes = await view.readVault(LIST_ID);
  if (!bytes) return [];
  const rooms = parse(bytes);
  if (!isRoomList(rooms) || !areDistinct(rooms as string[])) throw damaged();
  return rooms as string[];
}

function parse(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(fromUtf8(bytes));
  } catch {
    return null;
  }
}

/** A group that has no record, or a damaged one, ends the persona: its sessions could not be trusted. */
export async function readMlsRoom(view: PersonaView, session: string): Promise<MlsRoomRecord> {
  if (!isHexKey(session)) throw new MlsRoomError('malformed');
  const bytes = await view.readVault(idOf(session));
  const record = bytes && readRoomRecord(bytes, session);
  if (!record) throw damaged();
  return record;
}

/** Null when no group of this person is meant. */
export async function findMlsRoom(
  view: PersonaView,
  isMeant: (record: MlsRoomRecord) => boolean,
): Promise<MlsRoomRecord | null> {
  for (const session of await listMlsRooms(view)) {
    const record = await readMlsRoom(view, session);
    if (isMeant(record)) return record;
  }
  return null;
}

const damaged = () => new InvalidVaultError('Invalid MLS room record');

export async function writeMlsRoom(turn: PersonaTransaction, record: MlsRoomRecord): Promise<void> {
  const bytes = encodeRoomRecord(record);
  try {
    // what could not be read again would end the persona with its next use
    if (!readRoomRecord(bytes, record.session)) throw new Error('Private groups: this record could not be read again.');
    await turn.putVault(idOf(record.session), bytes);
  } finally {
    wipe(bytes);
  }
}

export async function addMlsRoom(turn: PersonaTransaction, record: MlsRoomRecord): Promise<void> {
  const rooms = await listMlsRooms(turn);
  if (rooms.includes(record.session)) throw new MlsRoomError('room-exists');
  if (rooms.length >= MOST_ROOMS) throw new MlsRoomError('room-limit');
  await writeMlsRoom(turn, record);
  await turn.putVault(LIST_ID, utf8(JSON.stringify([...rooms, record.session])));
}

/** Takes the older half from the longest history, so many times. False once nothing is left that could go. */
export async function shortenHistories(turn: PersonaTransaction, times: number): Promise<boolean> {
  if (times === 0) return true;
  const records = new Map<string, MlsRoomRecord>();
  for (const session of await listMlsRooms(turn)) records.set(session, await readMlsRoom(turn, session));
  const shorter = new Map<string, MlsRoomRecord>();
  let isMore = true;
  for (let time = 0; time < times && isMore; time++) {
    const [longest] = [...records.values()].sort((one, other) => sizeOf(other) - sizeOf(one));
    isMore = longest !== undefined && longest.history.length > 0;
    if (!longest || !isMore) break;
    const next = { ...longest, history: longest.history.slice(Math.ceil(longest.history.length / 2)) };
    records.set(next.session, next);
    shorter.set(next.session, next);
  }
  for (const record of shorter.values()) await writeMlsRoom(turn, record);
  return isMore;
}

const sizeOf = ({ history }: MlsRoomRecord): number => history.reduce((length, { body }) => length + body.length, 0);
