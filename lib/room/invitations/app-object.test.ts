import { expect, test } from 'vitest';
import { checkAppObject, isSameAppObject } from './app-object.ts';

test('plain data is copied unchanged', () => {
  const text = '{"__proto__":{"b":null},"list":[true,"ö",-1.5]}';
  expect(JSON.stringify(checkAppObject(JSON.parse(text)))).toBe(text);
  const shared = [1];
  expect(checkAppObject({ a: shared, b: shared })).toEqual({ a: [1], b: [1] });
  expect(checkAppObject({ text: 'a'.repeat(245) })).toHaveProperty('text');
});

test('an invitation accepts nothing else', () => {
  const cycle: Record<string, unknown> = {};
  cycle.again = [cycle];
  let deep: unknown[] = [];
  for (let level = 0; level < 257; level++) deep = [deep];
  const refused: [unknown, string][] = [
    [[], 'app must be a JSON object'],
    [null, 'app must be a JSON object'],
    [{ text: 'a'.repeat(246) }, 'app JSON exceeds 256 UTF-8 bytes'],
    [{ text: 'a'.repeat(257) }, 'app string exceeds byte budget'],
    [{ ['a'.repeat(257)]: 1 }, 'app key exceeds byte budget'],
    [{ deep }, 'app JSON is too deep or large'],
    [{ many: Array(512).fill(1) }, 'app JSON is too deep or large'],
    [{ gone: undefined }, 'app is not strict JSON data'],
    [{ much: Number.POSITIVE_INFINITY }, 'app is not strict JSON data'],
    [cycle, 'app contains a cycle'],
    [{ [Symbol('hidden')]: 1 }, 'app has symbol keys'],
    [{ list: Object.assign([1], { more: 1 }) }, 'app array has non-JSON properties'],
    [{ list: new Array(1e9) }, 'app has a sparse array'],
    [{ day: new Date(0) }, 'app contains a non-plain object'],
    [
      {
        get now() {
          return 1;
        },
      },
      'app contains an accessor',
    ],
    [Object.defineProperty({}, 'toJSON', { value: 1 }), 'app contains an accessor'],
  ];
  for (const [value, message] of refused) expect(() => checkAppObject(value), message).toThrow(message);
});

test('two objects are equal whatever the order of their fields', () => {
  expect(isSameAppObject({ a: { b: 1, c: [2] }, d: 3 }, { d: 3, a: { c: [2], b: 1 } })).toBe(true);
  expect(isSameAppObject({ a: [1, 2] }, { a: [2, 1] })).toBe(false);
  expect(isSameAppObject(undefined, {})).toBe(false);
  expect(isSameAppObject(undefined, undefined)).toBe(true);
});
