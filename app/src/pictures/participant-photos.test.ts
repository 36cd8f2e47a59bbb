import { expect, test, vi } from 'vitest';
import { GREY_DOT } from '../../../lib/chat/logo-image-fixture.ts';
import { personInMemory } from '../records/records-fixture.ts';
import { createParticipantPhotos } from './participant-photos.ts';

const [ANN, BEN, CAT] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];

test('a photo of another participant is there for the person who set it, until they remove it', () => {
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

test('a person sets no photo for themselves, and only a sound photo counts as one', () => {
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
