import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { fromHex } from '../../crypto/bytes.ts';
import { cutBack } from './cut-back.ts';

/** Ann names the board "Tea", Ben calls it "Mine", Carl adds a list; then Ann writes over Ben's name, and moves the list. */
const UPDATES = [
  '010107002801046d657461046e616d6501770354656100',
  '01010900a807000177044d696e6500',
  '01020800270107636f6c756d6e730263310128000800046e616d65017705546f20646f00',
  '01010701a8090001770954656120626f61726400',
  '0101070228000800056f726465720177013500',
].map((text) => fromHex(text));

const contentOf = (doc: Y.Doc) => ({ meta: doc.getMap('meta').toJSON(), columns: doc.getMap('columns').toJSON() });

test('an edit that came too late goes, with all that builds on it', () => {
  const { doc, voided, left } = cutBack(UPDATES, new Map([[9, 0]]));
  expect(contentOf(doc)).toEqual({ meta: { name: 'Tea' }, columns: { c1: { name: 'To do' } } });
  expect(Object.fromEntries(voided)).toEqual({ 9: 0, 7: 1 });
  expect(left).toEqual([UPDATES[0], null, UPDATES[2], null, null]);

  // an edit that comes meanwhile
  const [first, ...others] = UPDATES;
  const begun = cutBack([first as Uint8Array], new Map([[9, 0]]));
  const whole = cutBack(others, begun.voided, begun.doc);
  expect(contentOf(whole.doc)).toEqual(contentOf(doc));
  expect(whole.voided).toEqual(voided);
});

test('updates that were merged before are cut all the same, but for what was written over', () => {
  const merged = new Y.Doc();
  for (const update of UPDATES) Y.applyUpdate(merged, update);
  const { doc } = cutBack([Y.encodeStateAsUpdate(merged)], new Map([[9, 0]]));
  expect(contentOf(doc)).toEqual({ meta: {}, columns: { c1: { name: 'To do' } } });
});

test('a run of values that were written over is cut in its middle', () => {
  const doc = Object.assign(new Y.Doc(), { clientID: 5 });
  for (const name of ['a', 'b', 'c', 'd']) doc.getMap('meta').set(name === 'd' ? 'other' : 'name', name);
  const cut = cutBack([Y.encodeStateAsUpdate(doc)], new Map([[5, 1]]));
  expect(Y.decodeStateVector(Y.encodeStateVector(cut.doc))).toEqual(new Map([[5, 1]]));
});

test('a name that others had written over again and again is there when their edits go', () => {
  const [ann, ben, carl] = [5, 8, 9].map((clientID) => Object.assign(new Y.Doc(), { clientID })) as [
    Y.Doc,
    Y.Doc,
    Y.Doc,
  ];
  const rename = (doc: Y.Doc, name: string) => doc.getMap('meta').set('name', name);
  const tell = (to: Y.Doc, from: Y.Doc) => Y.applyUpdate(to, Y.encodeStateAsUpdate(from, Y.encodeStateVector(to)));
  rename(ann, 'Tea');
  tell(ben, ann);
  rename(ann, 'Coffee');
  for (let edit = 0; edit < 20; edit++) {
    rename(ben, 'Mine');
    tell(carl, ben);
    rename(carl, 'No, mine');
    tell(ben, carl);
  }
  tell(ben, ann);
  const merged = Y.encodeStateAsUpdate(ben);
  const before = Y.encodeStateVector(ann);
  rename(ann, 'Coffee and cake');
  const { doc } = cutBack(
    [merged, Y.encodeStateAsUpdate(ann, before)],
    new Map([
      [8, 0],
      [9, 0],
    ]),
  );
  expect(contentOf(doc).meta).toEqual({ name: 'Coffee and cake' });
});
