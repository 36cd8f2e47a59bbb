import { expect, test, vi } from 'vitest';
import { GREY_DOT } from '../../../lib/chat/logo-image-fixture.ts';
import { personInMemory } from '../records/records-fixture.ts';
import { createParticipantPhotos } from './participant-photos.ts';

const [ANN, BEN, CAT] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];

test('somebody’s photo is there for whoever set it, until it is taken away', () => {
  const store = personInMemory();
  const [photos, otherWindow] = [createParticipantPhotos(store), createParticipantPhotos(store)];
  const changed = vi.fn();
  photos.onChange(changed);
  photos.save(ANN, BEN, GREY_DOT);
  expect([photos.get(ANN, BEN), photos.get(CAT, BEN), photos.get(ANN, CAT)]).toEqual([GREY_DOT, null, null]);
  expect(photos.get(ANN, BEN)).toBe(photos.get(ANN, BEN));
  otherWindow.save(ANN, BEN, null);
  expect([photos.get(ANN, BEN), changed.mock.calls.length]).toEqual([null, 1]);
});

test('nobody has a photo of themselves, and nothing else passes for one', () => {
  const store = personInMemory();
  const photos = createParticipantPhotos(store);
  for (const participant of [ANN, 'Ben']) {
    expect(() => photos.save(ANN, participant, GREY_DOT)).toThrow('Choose another participant.');
    expect(photos.get(ANN, participant)).toBeNull();
  }
  const larger = { ...GREY_DOT, width: 9 };
  expect(() => photos.save(ANN, BEN, larger)).toThrow('Choose a valid photo.');
  for (const text of ['{', JSON.stringify(larger)]) {
    store.set(`quendle.participant-photo.v1.${ANN}.${BEN}`, text);
    expect(photos.get(ANN, BEN)).toBeNull();
  }
});
