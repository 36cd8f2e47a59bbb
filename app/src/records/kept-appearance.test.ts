import { expect, test } from 'vitest';
import { keepRoomLogo, keptRoomLogo } from './kept-appearance.ts';
import { personInMemory } from './records-fixture.ts';

const room = (number: number) => number.toString(16).padStart(64, '0');
const logo = { id: 'm1', at: 1, sentAt: 1, image: null };

test('of many rooms with a logo, so many are kept that there is room for keys and messages', () => {
  const store = personInMemory();
  for (let number = 0; number < 70; number++) keepRoomLogo(store, room(number), logo);
  expect(store.keys()).toHaveLength(64);
  expect(keptRoomLogo(store, room(69))).toEqual(logo);
  keepRoomLogo(store, room(69), { ...logo, id: 'm2' });
  keepRoomLogo(store, room(68), null);
  expect(store.keys()).toHaveLength(63);
});
