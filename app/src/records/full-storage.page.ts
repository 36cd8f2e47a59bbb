import { beforeEach, expect, test } from 'vitest';
import { signEvent } from '../../../lib/nostr/event.ts';
import { openPageStores } from '../../../lib/storage/page-stores.ts';
import { createSavedMessages } from '../conversation/outbox/saved-messages.ts';
import { readRoomEpochRecord, writeRoomEpochRecord } from './epoch-records.ts';
import { makingSpace, mayGo } from './making-space.ts';
import { createPersonStore, createSharedStore, type PersonStore } from './stores.ts';

const [ANN, ROOM] = ['a', '0'].map((digit) => digit.repeat(64)) as [string, string];
const secret = new Uint8Array(32).fill(7);
/** How many characters the receipts of a very busy room take. */
const BUSY_ROOM = 440_000;

beforeEach(() => localStorage.clear());

/** Starts the program, with the records of a persona and of a visitor. */
async function start() {
  const storage = makingSpace((await openPageStores({ mayGo, isFirst: async () => true })).device);
  return [createPersonStore(storage, ANN), createSharedStore(storage)] as const;
}

function fits(store: PersonStore, name: string, length: number): boolean {
  try {
    store.set(name, 'x'.repeat(length));
    return true;
  } catch {
    return false;
  }
}

test('receipts of a dozen busy rooms make way for a message and a room key, and never for each other', async () => {
  const [ann, visitor] = await start();
  const rooms = [...'123456789abc'].map((digit) => digit.repeat(64));
  const kept = rooms.filter((roomId, index) =>
    fits(index % 2 === 0 ? ann : visitor, `quendle.delivered.v1.${roomId}`, BUSY_ROOM),
  );
  expect(kept.length).toBeLessThan(rooms.length);
  expect([...ann.keys(), ...visitor.keys()]).toHaveLength(kept.length);
  for (let length = BUSY_ROOM; length >= 10; length /= 10) {
    for (let index = 0; fits(ann, `quendle.delivery-acks.v1.${length} ${index}`, length); ) index++;
  }

  const event = signEvent({ kind: 1460, created_at: 1, tags: [], content: '' }, secret);
  const message = { id: 'm1', channel: 'Chat', text: 'I could', files: [], event, state: 'waiting' } as const;
  const messagesIn = (store: PersonStore) => createSavedMessages(store, (_name, work) => work(), ROOM);
  await messagesIn(ann).write(() => [message]);
  writeRoomEpochRecord(ann, ROOM, { epoch: 1, secret, past: [], removed: [], members: [] }, 1);

  const [again] = await start();
  expect(await messagesIn(again).read(10)).toEqual([message]);
  expect(readRoomEpochRecord(again, ROOM)?.secret).toEqual(secret);
});
