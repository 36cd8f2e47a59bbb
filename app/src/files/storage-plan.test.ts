import { expect, test } from 'vitest';
import { FileServerError } from '../../../lib/files/file-server-error.ts';
import { deviceInMemory } from '../records/records-fixture.ts';
import { formatMegabytes } from './file-size.ts';
import {
  chooseFileServer,
  dropRetiredChoice,
  fileServerLimit,
  fileStoragePlan,
  type PublicFileServer,
  turnUploadsOff,
} from './storage-plan.ts';
import { uploadFailureText } from './upload-failure.ts';

const LISTED: PublicFileServer = {
  origin: 'https://public.example',
  maxBytes: 209_715_200,
};
const KEY = 'quendle.file-storage.v1';
const choice = (record: object) => deviceInMemory([[KEY, JSON.stringify(record)]]);
const plan = (store = deviceInMemory(), more: object = {}) =>
  fileStoragePlan({ store, roomUsesYarnel: false, deployerDefault: LISTED.origin, publicServers: [LISTED], ...more });

const offered = { kind: 'default', origin: LISTED.origin, maxBytes: LISTED.maxBytes };
const shared = { mode: 'shared', disclosure: 3, origin: 'https://a.example', via: 'typed' };
const HERE = { deployerDefault: 'https://127.0.0.1:4870' };
const CUT_OFF = { ...HERE, isCutOff: true };
const agreedHere = { ...shared, origin: HERE.deployerDefault, via: 'default' };

test.each([
  ['nothing is chosen', undefined, {}, offered],
  // a group's file that cannot be read may name servers of its own
  ['the program knows no server', undefined, { deployerDefault: undefined }, { kind: 'off', reason: 'no-default' }],
  ['uploads are off', { mode: 'off', disclosure: 3 }, {}, { kind: 'off', reason: 'chosen' }],
  ['a server was typed', shared, {}, { kind: 'server', origin: shared.origin, via: 'typed' }],
  ['an old record names one', { ...shared, disclosure: 1, via: null }, {}, { kind: 'server', via: 'typed' }],
  ['the default it was is no longer the default', { ...shared, via: 'default' }, {}, offered],
  ['the chosen one has closed', { ...shared, origin: 'https://eu.files-zero.quendle.invalid' }, {}, offered],
  [
    'whoever runs the program names one',
    undefined,
    { deployerDefault: 'https://b.example/' },
    { kind: 'default', origin: 'https://b.example' },
  ],
  ['the room has storage of its own', shared, { roomStorage: { nodes: ['a'] } }, { kind: 'group', nodes: ['a'] }],
  ['the room has lost it', shared, { roomStorage: { nodes: [] } }, { kind: 'withdrawn' }],
  ['the room goes through the home server', shared, { roomUsesYarnel: true }, { kind: 'yarnel' }],
  ['nobody else in the room finds this computer', undefined, CUT_OFF, { kind: 'off', reason: 'cut-off' }],
  ['they do not, and the server was agreed to', agreedHere, CUT_OFF, { kind: 'off', reason: 'cut-off' }],
  ['they do not, and the server is elsewhere', shared, CUT_OFF, { kind: 'server', origin: shared.origin }],
  ['all people of the room are on this computer', undefined, HERE, { kind: 'default', origin: HERE.deployerDefault }],
])('where files go when %s', (_, record, more, expected) => {
  expect(plan(record && choice(record), more)).toMatchObject(expected);
});

test('a chosen server is kept, and one that has closed is neither taken nor kept', () => {
  const store = deviceInMemory();
  expect(chooseFileServer(store, ' https://public.example/ ', 'default')).toBe(LISTED.origin);
  expect(fileServerLimit(plan(store), [LISTED])).toBe(LISTED.maxBytes);
  const closed = 'https://files-zero.quendle.invalid';
  expect(() => chooseFileServer(store, closed)).toThrow('Quendle no longer sends files to Tavrick’s storage.');
  expect(dropRetiredChoice(store)).toBe(false);
  turnUploadsOff(store);
  expect(plan(store)).toEqual({ kind: 'off', reason: 'chosen' });

  const old = choice({ ...shared, origin: closed });
  expect([dropRetiredChoice(old), old.get(KEY)]).toEqual([true, null]);
});

test('sizes', () => expect([209_715_200, 208_770_000].map(formatMegabytes)).toEqual(['200 MB', '199.1 MB']));

const facts = { online: true, name: 'IMG (500).jpg', host: 'a.example', sizeText: '3 MB' };
const refused = (status: number) => new FileServerError('Refused', { status });
test.each([
  [refused(413), {}, { text: 'a.example won’t take a file as big as IMG (500).jpg (3 MB).', another: true }],
  [refused(415), {}, { text: 'a.example won’t store IMG (500).jpg. Choose another server.', another: true }],
  [refused(401), { own: true }, { text: expect.stringContaining('let Quendle in again'), another: true }],
  [refused(401), {}, { text: expect.stringContaining('Check your connection'), retry: true, another: true }],
  [new FileServerError('', { unreachable: true }), {}, { text: expect.any(String), retry: true, another: true }],
  [refused(413), { online: false }, { text: expect.stringContaining('You’re offline.'), retry: true }],
  // a file's name is no status
  [new Error('This room changed while IMG (500).jpg was uploading, so it wasn’t sent.'), {}, null],
])('what a failed upload says: %s %j', (error, more, expected) => {
  expect(uploadFailureText(error, { ...facts, ...more })).toEqual(expected);
});
