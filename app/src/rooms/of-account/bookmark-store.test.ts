import { expect, test } from 'vitest';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { BookmarkStore } from './bookmark-store.ts';

const ANN = 'a'.repeat(64);
const ROOM = 'c'.repeat(64);
const NAME = `quendle.bookmarks.${ANN}.${ROOM}`;
const PLACE = 'quendle.rooms.v1.00000000-0000-4000-8000-000000000000';
const value = { roomId: ROOM, at: 5000 };
const event = signEvent({ kind: 30078, created_at: 5, tags: [['d', PLACE]], content: '' }, new Uint8Array(32).fill(1));

test('bookmarks are stored as other versions of the program keep them, and as this one did', () => {
  const before = { known: { value, event }, queued: { value: { ...value, at: 6000 }, place: PLACE, event: null } };
  const other = {
    record: { value, d: PLACE, id: event.id, event },
    pending: { value: { ...value, at: 6000 }, d: PLACE },
  };
  const read = [before, other].map((kept) =>
    new BookmarkStore(personInMemory([[NAME, JSON.stringify(kept)]]), ANN).of(ROOM),
  );
  expect(read[0]).toEqual(read[1]);
  expect(read[1]).toMatchObject({ known: { event }, queued: { place: PLACE, event: null }, isApplied: true });

  const records = personInMemory([[NAME, JSON.stringify(before)]]);
  new BookmarkStore(records, ANN).put(ROOM, { isApplied: false });
  expect(JSON.parse(records.get(NAME) ?? '')).toMatchObject({ ...other, isApplied: false });
});
