import { createPrivateKey, createPublicKey, sign } from 'node:crypto';
import { expect, test } from 'vitest';
import { concatBytes, toBase64url, toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { KeptMap } from '../../records/kept-map.ts';
import { type Contact, type ContactBox, createContactBook } from '../contact-book.ts';
import { type BoxCheck, createBoxChecker } from './checker.ts';

const [benSk, boxSk, stashSk, eveSk] = [1, 2, 3, 4].map((byte) => new Uint8Array(32).fill(byte)) as Uint8Array[] as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [BEN, BOX, STASH] = [benSk, boxSk, stashSk].map(publicKeyOf) as [string, string, string];
/** An Ed25519 key as Node reads it. */
const seed = Buffer.concat([Buffer.from('302e020100300506032b657004220420', 'hex'), Buffer.alloc(32, 9)]);
const nodeSk = createPrivateKey({ key: seed, format: 'der', type: 'pkcs8' });
const nodeKey = new Uint8Array(createPublicKey(nodeSk).export({ format: 'der', type: 'spki' }).subarray(-32));
const ENDPOINT = 'wss://box.example/drops';

function nodeCard(now: number, serial: number): string {
  const head = new Uint8Array(62);
  head.set(utf8('TVT1'));
  head[4] = 1;
  head.set(nodeKey, 5);
  const view = new DataView(head.buffer);
  for (const [at, value] of [
    [37, now],
    [45, now + 86_400],
    [53, serial],
  ] as const)
    view.setBigUint64(at, BigInt(value));
  const signature = sign(null, concatBytes(utf8('tavrick-tovrel/card/v1\0'), head), nodeSk);
  return toBase64url(concatBytes(head, signature));
}

function base32(bytes: Uint8Array): string {
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const groups = bits.match(/.{1,5}/g) ?? [];
  return groups.map((group) => 'abcdefghijklmnopqrstuvwxyz234567'[Number.parseInt(group.padEnd(5, '0'), 2)]).join('');
}

const claim = (now: number, status = 'active', name = 'attic') =>
  signEvent(
    {
      kind: 30_640,
      created_at: now,
      content: '',
      tags: [
        ['d', BOX],
        ['role', 'box'],
        ['status', status],
        ['name', name],
        ['p', BOX, '', 'node'],
        ['p', BEN, '', 'master'],
        ...(status === 'active' ? [['p', STASH, '', 'stash']] : []),
      ],
    },
    benSk,
  );

const keptIn = <Value>(records: Map<string, Value>): KeptMap<Value> => ({
  opened: Promise.resolve(),
  all: records,
  onChange: () => () => {},
  async set(key, record) {
    if (record) records.set(key, record);
    else records.delete(key);
  },
});

/** Ann has Ben's card, which names his box. */
async function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const now = () => nowSeconds(clock);
  const endorsed = claim(now());
  const box: ContactBox = {
    p: BOX,
    claim: endorsed.id,
    card: nodeCard(now(), 1),
    nodeId: toHex(nodeKey),
    highestSerial: 1,
    cardExpiresAt: now() + 86_400,
  };
  const contact = {
    rz: BEN,
    eph: BEN,
    relays: [],
    boxes: [box],
    issued: now(),
    expires: now() + 604_800,
    readAt: now(),
  };
  const contacts = new Map<string, Contact>([[BEN, contact]]);
  const book = createContactBook(keptIn(contacts), clock);
  const kept = keptIn(new Map<string, BoxCheck>());
  /** With what was kept, and another relay. */
  const startAgain = (from = createMemoryRelay()) =>
    createBoxChecker(createLife(), {
      kept,
      book,
      clock,
      isBlocked: () => false,
      mayAsk: () => true,
      openPool: () => from.connect() as never,
    });
  const checker = startAgain(relay);
  const say = async (event: NostrEvent) => {
    await relay.connect().publish(event);
    await clock.pass(10);
  };
  let serials = 1;
  const status = (more: readonly string[][] = [], secretKey = boxSk, serial = ++serials) =>
    signEvent(
      {
        kind: 10_640,
        created_at: now(),
        content: '',
        tags: [
          ['claim', endorsed.id],
          ['node', base32(nodeKey)],
          ['card', nodeCard(now(), serial)],
          ['card-exp', String(now() + 86_400)],
          ['free', '0'],
          ['pool', String(1024 ** 3)],
          ['max-blob', '1'],
          ['classes', 'circle'],
          ['charge-control', 'mains'],
          ['policy', 'open'],
          ['sheltered', '0', '0'],
          ...more,
        ],
      },
      secretKey,
    );
  await say(endorsed);
  return { clock, box, checker, startAgain, endorsed, say, status, now };
}

test('a box that was turned on proves where messages can be left, for three hours', async () => {
  const { clock, box, checker, say, status } = await setUp();
  expect(checker.messageOf(box)).toBe('Box status is not being checked.');
  await checker.setOn(BEN, box, true);
  await clock.pass(10);
  expect(checker.messageOf(box)).toBe('No current signed box status was found.');
  await say(status([['drops', 'on', ENDPOINT]], eveSk));
  expect(checker.isVerifiedBox(ENDPOINT)).toBe(false);
  await say(status([['drops', 'on', ENDPOINT]]));
  expect([checker.messageOf(box), checker.isVerifiedBox(ENDPOINT)]).toEqual([
    `Verified message endpoint: ${ENDPOINT}`,
    true,
  ]);
  await clock.pass(10_800_000);
  expect([checker.isVerifiedBox(ENDPOINT), checker.messageOf(box)]).toEqual([
    false,
    'Box status is not trusted: status is stale or has invalid time/content.',
  ]);
  await checker.setOn(BEN, box, false);
  expect(checker.messageOf(box)).toBe('Box status is not being checked.');
});

test('what contradicts itself, or its keeper, proves nothing', async () => {
  const { clock, box, checker, say, status, now } = await setUp();
  await checker.setOn(BEN, box, true);
  await say(status([['drops', 'on', ENDPOINT]]));
  await say(status([['drops', 'off']]));
  expect(checker.messageOf(box)).toBe('Conflicting box status; waiting for a newer statement.');
  await clock.pass(2000);
  await say(status([['drops', 'on', 'http://box.example']]));
  expect(checker.messageOf(box)).toBe('Box status is not trusted: drops endpoint.');
  await clock.pass(2000);
  await say(claim(now(), 'retired'));
  expect([checker.messageOf(box), checker.isVerifiedBox(ENDPOINT)]).toEqual([
    'This box’s keeper retired its claim.',
    false,
  ]);
});

test('of two claims of one second neither counts, also after a restart, until the keeper says more', async () => {
  const { clock, box, checker, startAgain, endorsed, say, status, now } = await setUp();
  const conflict = 'Conflicting keeper claims; waiting for a newer statement.';
  await checker.setOn(BEN, box, true);
  await say(status());
  await say(claim(endorsed.created_at, 'active', 'cellar'));
  expect(checker.messageOf(box)).toBe(conflict);

  const relay = createMemoryRelay();
  const again = startAgain(relay);
  for (const event of [endorsed, status()]) await relay.connect().publish(event);
  await clock.pass(2000);
  expect(again.messageOf(box)).toBe(conflict);
  await relay.connect().publish(claim(now()));
  await clock.pass(10);
  expect(again.messageOf(box)).toBe('The box’s claim changed. Ask for a current contact card.');
});

test('no older card of a box counts than the newest that was heard, also once it was turned off and on', async () => {
  const { clock, box, checker, say, status } = await setUp();
  await checker.setOn(BEN, box, true);
  await say(status([], boxSk, 5));
  expect(checker.messageOf(box)).toBe('The box’s drop tier is off.');
  await checker.setOn(BEN, box, false);
  await checker.setOn(BEN, box, true);
  await clock.pass(2000);
  await say(status([], boxSk, 4));
  expect(checker.messageOf(box)).toMatch(/^Box status is not trusted: Tovrel card: .*serial/);
});
