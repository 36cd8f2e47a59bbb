import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import { assertShareableEdit, editFailureText } from './edit-size.ts';
import { checkLocalOverwrite } from './overwrite-check.ts';

const card = () => new Y.Map<unknown>([['labels', new Y.Map([['hot', true]])]]);

test.each<[string, (records: Y.Map<unknown>) => void, string | undefined]>([
  ['writing over a value', (records) => records.set('note', 2), undefined],
  ['writing over a card with all that is in it', (records) => records.set('tea', false), undefined],
  ['writing twice', (records) => [1, 2].map((value) => records.set('note', value)), undefined],
  ['writing and removing', (records) => records.set('new', 1) && records.delete('new'), 'bare delete: 7:4 (key "new")'],
  ['removing a value', (records) => records.delete('note'), 'bare delete: 7:0 (key "note")'],
  ['removing a card', (records) => records.delete('tea'), 'bare delete: 7:1 (key "tea")'],
  ['making a list', (records) => records.set('list', new Y.Array()), 'which is not a map, at 7:4'],
])('an edit deletes nothing but by writing over it: %s', (_what, change, reason) => {
  // both with and without what the library throws away by itself
  for (const gc of [true, false]) {
    const doc = Object.assign(new Y.Doc({ gc }), { clientID: 7 });
    const records = doc.getMap<unknown>('records');
    doc.transact(() => {
      records.set('note', 1);
      records.set('tea', card());
    });
    const checks: unknown[] = [];
    doc.on('update', (_update, _origin, _doc, transaction) => checks.push(checkLocalOverwrite(transaction)));
    doc.transact(() => change(records));
    expect(checks).toEqual([reason ? { ok: false, reason: expect.stringContaining(reason) } : { ok: true }]);
  }
});

test('an edit on a card that is gone changes nothing, and passes', () => {
  const doc = new Y.Doc();
  const records = doc.getMap<unknown>('records');
  const gone = records.set('tea', card()) as Y.Map<unknown>;
  records.set('tea', false);
  const checks: unknown[] = [];
  doc.on('update', (_update, _origin, _doc, transaction) => checks.push(checkLocalOverwrite(transaction)));
  gone.set('title', 'Tea');
  expect(checks).toEqual([{ ok: true }]);
});

test('an edit that cannot travel says so to the person, also from another window', () => {
  assertShareableEdit(new Uint8Array(MAX_UPDATE_BYTES));
  const large = () => assertShareableEdit(new Uint8Array(MAX_UPDATE_BYTES + 1));
  expect(large).toThrow(
    expect.objectContaining({ name: 'EditTooLargeError', bytes: MAX_UPDATE_BYTES + 1, limit: MAX_UPDATE_BYTES }),
  );
  expect(editFailureText({ name: 'EditTooLargeError' }, 'Not saved.')).toContain('too big to share');
  expect(editFailureText(new Error('disk'), 'Not saved.')).toBe('Not saved.');
});
