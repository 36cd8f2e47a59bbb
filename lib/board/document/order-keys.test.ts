import { describe, expect, test } from 'vitest';
import { byOrder, generateKeyBetween, makeRoom, makeRoomAtEnd, type Ordered } from './order-keys.ts';

test.each([
  [null, null, '5'],
  ['5', null, '55'],
  ['', null, '5'],
  [null, '5', '2'],
  [null, '2', '1'],
  [null, '1', '05'],
  ['1', '2', '15'],
  ['2', '5', '3'],
  ['5', '6', '55'],
  ['5', '55', '52'],
  ['1', '11', '105'],
  ['19', '2', '195'],
])('between %j and %j comes %j', (a, b, key) => expect(generateKeyBetween(a, b)).toBe(key));

test.each([
  ['x', null, 'a must contain only ASCII digits 0-9, got "x"'],
  [null, '5٥', 'b must contain only ASCII digits 0-9, got "5٥"'],
  ['5', '5', 'generateKeyBetween: a ("5") must sort before b ("5")'],
  ['5', '500', 'generateKeyBetween: a ("5") must sort before b ("500")'],
  [null, '00', 'generateKeyBetween: a (null) must sort before b ("00")'],
])('between %j and %j there is nothing', (a, b, error) => expect(() => generateKeyBetween(a, b)).toThrow(error));

test('keys at the end of a long list stay short, and in order', () => {
  for (const first of ['5', '9'.repeat(40)]) {
    let key = first;
    for (let count = 0; count < 5000; count++) {
      const next = generateKeyBetween(key, null);
      expect(next > key).toBe(true);
      expect(next.length).toBeLessThan(56);
      key = next;
    }
  }
});

describe('where several have the same place', () => {
  const list: Ordered[] = ['5', '5', '50', '5', '55'].map((order, index) => ({ id: 'abcde'[index] as string, order }));
  const idsWith = (room: ReturnType<typeof makeRoom>) => {
    const moved = new Map(room.moved.map(({ id, order }) => [id, order]));
    const all = list.map(({ id, order }) => ({ id, order: moved.get(id) ?? order }));
    return [...all, { id: 'new', order: room.order }].sort(byOrder).map(({ id }) => id);
  };
  const [a, b, c, d, e] = list as [Ordered, Ordered, Ordered, Ordered, Ordered];

  test.each([
    [a, b, 'a new b d c e'],
    [b, d, 'a b new d c e'],
    [d, c, 'a b d new c e'],
    [c, e, 'a b d c new e'],
    [undefined, a, 'new a b d c e'],
  ])('a card can still come between them', (before, after, ids) => {
    expect(idsWith(makeRoom(list, before, after)).join(' ')).toBe(ids);
  });

  test('a card at the end moves no other', () => {
    expect(makeRoomAtEnd(list)).toEqual({ order: '555', moved: [] });
    expect(makeRoomAtEnd([])).toEqual({ order: '5', moved: [] });
  });

  test('two places in the wrong order are refused', () => {
    expect(() => makeRoom(list, b, a)).toThrow('must sort before');
  });
});

test.each([
  ['before', 0, 1],
  ['behind', 1, 2],
  ['between', 2, 3],
  ['at the end of', 4, undefined],
])('a card %s others with endless places gives these short ones, in the same order', (_, before, after) => {
  const endless = ['1', '2', '3'].map((digits) => digits.padEnd(300_000, '7'));
  const list = ['1', ...endless, '9'.repeat(300_000)].map((order, index) => ({ id: 'abcde'[index] as string, order }));
  const room = after === undefined ? makeRoomAtEnd(list) : makeRoom(list, list[before], list[after]);
  const moved = new Map(room.moved.map(({ id, order }) => [id, order]));
  const all = list.map(({ id, order }) => ({ id, order: moved.get(id) ?? order }));
  const ids = list.map(({ id }) => id).toSpliced(before + 1, 0, 'new');
  expect([...all, { id: 'new', order: room.order }].sort(byOrder).map(({ id }) => id)).toEqual(ids);
  expect(all.every(({ order }) => order.length < 20)).toBe(true);
});
