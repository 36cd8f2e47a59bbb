import { expect, onTestFinished, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { BOARD_UPDATE_KIND, MAX_PARTS } from '../encoding/kinds.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import { memberNotePayload } from '../wire/build-payloads.ts';
import { splitIntoParts } from '../wire/parts.ts';
import { sealBoardEnvelope } from '../wire/seal.ts';
import { BOARD, createMember, NOW, signAlike } from '../wire/wire-fixture.ts';
import { pruneBelowEpoch, readNotePairs } from './note-pairs.ts';
import { receiveMemberNote } from './receive-note.ts';

const RELAY = 'wss://relay.example/';

/** Ann's device, and what it has kept of others' notes. */
async function createReceiving() {
  const device = await createMemberDevice();
  const session = await device.open();
  onTestFinished(() => session.close());
  const needs = { session, clock: device.clock };
  return {
    ...device,
    session,
    receive: (event: unknown, relay = RELAY) => receiveMemberNote(needs, event, { epoch: 0, relay }),
    pairs: () => session.turn(['device'], ({ rows }) => readNotePairs(rows, BOARD, 0)),
  };
}

/** What a device says that knows so many client ids. */
async function notesOf(personByte: number, deviceByte: number, { clients = 1, at = NOW, dg = 'dd'.repeat(32) } = {}) {
  const member = await createMember(0, personByte, deviceByte);
  const vector = encodeCanonicalStateVector(new Map(Array.from({ length: clients }, (_, id) => [id + 2 ** 50, 1])));
  const parts = splitIntoParts(vector, MAX_PARTS.m);
  const sign = (part: (typeof parts)[number]) =>
    member.send(BOARD_UPDATE_KIND, 'm', memberNotePayload(toHex(sha256(vector)), dg, part), { at });
  return parts.map(sign);
}

test('of each device the first note stays and the latest, also in two parts', async () => {
  const { receive, pairs, rows } = await createReceiving();
  const [first] = await notesOf(3, 13);
  const [second] = await notesOf(3, 13, { at: NOW + 10, clients: 2 });
  const [left, right] = await notesOf(3, 13, { at: NOW + 20, clients: 3000 });
  expect(await receive(first)).toEqual({ status: 'stored' });
  expect(await receive(first)).toEqual({ status: 'duplicate' });
  expect(await receive(second)).toEqual({ status: 'stored' });
  expect(await receive(right)).toEqual({ status: 'stored' });
  expect(await receive(left)).toEqual({ status: 'stored' });
  expect(await receive(second)).toEqual({ status: 'settled' });
  expect(await pairs()).toMatchObject([{ ids: [first?.id, right?.id, left?.id] }]);
  const kept = await rows((all) => all.all('signed'));
  expect(kept).toHaveLength(3);
  expect(kept.find(({ eventId }) => eventId === left?.id)).toMatchObject({ note: { latest: true, complete: true } });

  await rows((all) => pruneBelowEpoch(all, BOARD, 1));
  expect(await rows((all) => all.all('signed'))).toEqual([]);
  expect(await pairs()).toEqual([]);
});

test('a member cannot fill the disk with notes: four of their devices have a place, and 640 notes in ten minutes', async () => {
  const { receive, pairs, rows } = await createReceiving();
  // the keeper is listed
  for (let device = 21; device < 26; device++) {
    const [note] = await notesOf(1, device);
    expect((await receive(note)).status).toBe(device < 25 ? 'stored' : 'settled');
  }
  expect(await pairs()).toHaveLength(4);

  const [note] = await notesOf(3, 13);
  const { device } = await createMember(0, 3, 13);
  const window = Math.floor(NOW / 600);
  await rows((all) => all.put('receiverRates', { boardId: BOARD, device, window, count: 640, chargedIds: [] }));
  expect(await receive(note)).toEqual({ status: 'rate-dropped' });
});

test('a note that says nothing about another device is refused', async () => {
  const { receive } = await createReceiving();
  const [own] = await notesOf(1, 2);
  const [ahead] = await notesOf(3, 13, { at: NOW + 900 });
  const [note] = await notesOf(3, 13);
  expect(await receive(null)).toMatchObject({ status: 'refused' });
  expect(await receive(own)).toEqual({ status: 'refused', reason: 'own note' });
  expect(await receive(ahead)).toEqual({ status: 'deferred', reason: 'future-dated' });
  expect(await receive({ ...note, sig: '0'.repeat(128) })).toMatchObject({ status: 'refused' });
  expect(await receive(note, 'wss://elsewhere.example/')).toMatchObject({ status: 'deferred' });
});

test('a member who only reads is known by their note, and no stranger gets onto the board with one', async () => {
  const { receive, rows } = await createReceiving();
  const cem = await createMember(0, 3, 13);
  const stranger = await createMember(0, 6, 16);
  const known = () => rows(async (all) => (await all.all('registry')).map(({ participant }) => participant));
  const vector = encodeCanonicalStateVector(new Map([[2 ** 50, 1]]));
  const [whole] = splitIntoParts(vector, MAX_PARTS.m);
  const payload = memberNotePayload(toHex(sha256(vector)), 'dd'.repeat(32), whole as NonNullable<typeof whole>);
  const { kind, tags, created_at: at } = cem.send(BOARD_UPDATE_KIND, 'm', payload);
  const sealedBy = (sent: Parameters<typeof sealBoardEnvelope>[2], key = cem.scope.key) =>
    sealBoardEnvelope({ v: 1, t: 'm', b: BOARD, e: 0, at }, payload, sent, key, new Uint8Array(32));
  const forge = (content: string) => signAlike({ kind, tags, created_at: at, content }, stranger.personKey);

  const made = {
    'with the papers of a member': forge(sealedBy(cem)),
    'with papers of their own, signed by another key': forge(sealedBy(stranger)),
    'with their own word for a device of a member': forge(sealedBy({ cred: stranger.cred, cert: cem.cert })),
    'without the key of the board': forge(sealedBy(stranger, new Uint8Array(32).fill(9))),
    'of another epoch': (await createMember(1, 6, 16)).send(BOARD_UPDATE_KIND, 'm', payload),
  };
  for (const [how, note] of Object.entries(made)) {
    expect.soft(await receive(note), how).toMatchObject({ status: 'refused' });
  }
  expect(await known()).toEqual([]);
  await receive(cem.send(BOARD_UPDATE_KIND, 'm', payload));
  expect(await known()).toEqual([cem.person]);
});
