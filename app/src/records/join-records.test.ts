import { expect, test } from 'vitest';
import { joinRecords } from './join-records.ts';

const CASES: readonly (readonly [string, unknown, unknown, unknown])[] = [
  [
    'unsent messages',
    [{ id: 'a', text: 'one' }],
    [{ id: 'a', text: 'two' }, { id: 'b' }],
    [{ id: 'a', text: 'one' }, { id: 'b' }],
  ],
  ['files', [{ url: 'a' }], [{ url: 'a' }, { url: 'b' }], [{ url: 'a' }, { url: 'b' }]],
  ['a later room key', { epoch: 1 }, { epoch: 2 }, { epoch: 2 }],
  ['an earlier one', { epoch: 2 }, { epoch: 1 }, { epoch: 2 }],
  ['the device’s own key', { sk: 'a', at: 1 }, { sk: 'b', at: 2 }, { sk: 'a', at: 1 }],
];

test.each(CASES)('of a record that two windows wrote, nothing is lost: %s', (_, known, other, joined) => {
  expect(JSON.parse(joinRecords(JSON.stringify(known), JSON.stringify(other)))).toEqual(joined);
});
