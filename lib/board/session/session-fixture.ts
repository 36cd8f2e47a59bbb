import { IDBFactory } from 'fake-indexeddb';
import { createFakeClock, type FakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { installBoard } from '../join/install-board.ts';
import type { EpochWatch } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { AUTHORITY, recordBody, signRecord } from '../record/record-fixture.ts';
import { openPlosketDatabase, type PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import { STORE_NAMES } from '../store/schema.ts';
import { BOARD, countingBytes, createMember, NOW } from '../wire/wire-fixture.ts';
import { openWriter } from './board-session.ts';
import { openFollower } from './follower.ts';

/** Transactions under way on the disks of all tests in this file. */
let atWork = 0;

/** For a clock that stands still while a disk is at work. What begins a moment later counts as well. */
export async function settleDisk(): Promise<void> {
  for (let quiet = 0; quiet < 20; quiet = atWork > 0 ? 0 : quiet + 1) await settleQuickly();
}

export type TestDevice = Awaited<ReturnType<typeof createDevice>>;

/** The windows of one device: they share its disk. */
export async function createDevice(device = 'cd'.repeat(32), clock: FakeClock = createFakeClock()) {
  globalThis.indexedDB = new IDBFactory();
  const database = watchWork(await openPlosketDatabase());
  const locks = createLocks();
  const open = { boardId: BOARD, device, database, clock };
  return {
    device,
    database,
    clock,
    open: (options: { readonly steal?: boolean; readonly signal?: AbortSignal } = {}) =>
      openWriter({ ...open, locks, ...options }),
    follow: () => openFollower(open),
    /** Past any session. One that is open may know the rows as they were. */
    rows: <T>(step: (rows: BoardRows) => Promise<T>) => database.write(STORE_NAMES, (all) => step(all.ofBoard(BOARD))),
  };
}

function watchWork(database: PlosketDatabase): PlosketDatabase {
  const watched = <T>(work: Promise<T>): Promise<T> => {
    atWork += 1;
    return work.finally(() => {
      atWork -= 1;
    });
  };
  return {
    ...database,
    read: (stores, step) => watched(database.read(stores, step)),
    write: (stores, step) => watched(database.write(stores, step)),
  };
}

const keeper = createMember(0, 1, 2, 'record');

/** The device of a member who has just joined a board by its link. Nothing is on it yet. */
export async function createMemberDevice(
  personByte = 1,
  deviceByte = 2,
  record: Partial<BoardRecordBody> = {},
  clock: FakeClock = createFakeClock(),
) {
  const member = await createMember(0, personByte, deviceByte);
  const device = await createDevice(member.device, clock);
  const { database } = device;
  await database.write(['device'], async (rows) => {
    const { person, device: pubkey, cred: credential } = member;
    await rows.device.put({ id: 'identity:key:device', pubkey, secretKey: new Uint8Array(32).fill(deviceByte) });
    await rows.device.put({ id: `identity:credential:${person}:${pubkey}`, credential });
  });
  const { person, send } = await keeper;
  const event = send(BOARD_RECORD_KIND, 'r', { rec: signRecord(recordBody(person, record)) });
  await installBoard(
    { database, clock, lock: (_name, work) => work() },
    {
      boardId: BOARD,
      person: member.person,
      device: member.device,
      authority: AUTHORITY,
      created: NOW,
      keys: member.epoch,
      roomId: member.epoch.id,
      checkpoint: null,
      secret: countingBytes(0),
      welcomeId: 'ee'.repeat(32),
      records: [{ epoch: 0, event }],
      credential: member.cred,
      certificate: member.cert,
    },
  );
  return { ...device, member };
}

/** For a board that stays in its epoch. */
export const NO_OTHER_EPOCHS: EpochWatch = {
  catchUp: async () => {},
  isCaughtUp: () => true,
  hold: async () => null,
};

/** Locks as the browser has them, for exclusive locks alone. */
export function createLocks(): LockManager {
  type Held = { readonly end: Promise<unknown>; readonly lose: (error: Error) => void };
  const held = new Map<string, Held>();

  async function request(name: string, { steal, signal }: LockOptions, work: () => Promise<unknown>): Promise<unknown> {
    if (steal) held.get(name)?.lose(new DOMException('The lock was stolen.', 'AbortError'));
    else for (let other = held.get(name); other; other = held.get(name)) await untilAborted(other.end, signal);
    let lose = (_error: Error) => {};
    const lost = new Promise<never>((_resolve, reject) => {
      lose = reject;
    });
    const end = Promise.race([work(), lost]);
    const own = { end: end.catch(() => {}), lose };
    held.set(name, own);
    return end.finally(() => {
      if (held.get(name) === own) held.delete(name);
    });
  }
  return { request, query: async () => ({}) } as unknown as LockManager;
}
