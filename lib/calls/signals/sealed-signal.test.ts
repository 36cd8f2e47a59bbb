/*
 * Checks the way of a signal from sealing to opening, then the field rules of `readCallSignal`,
 * and last the limiter that counts events, decryptions and senders. The sealing tests use one
 * fixed time and three fresh devices: Ann sends, Ben receives and Eve interferes. Refusals show up
 * as null, or as undefined where a helper reads only the sender.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { conversationKey, encryptNip44 } from '../../crypto/nip44.ts';
import { eventId, type NostrEvent, signEvent, type UnsignedEvent } from '../../nostr/event.ts';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { readCallSignal } from './call-signal.ts';
import { createInboundSignalLimiter } from './inbound-signal-limiter.ts';
import { openCallSignal, sealCallSignal } from './sealed-signal.ts';

const roomId = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const now = 1_767_225_600;
const [ann, ben, eve] = [generateDeviceKeys(), generateDeviceKeys(), generateDeviceKeys()];
const toBen = { roomId, deviceSk: ben.secretKey, now };

/** Made by another program. */
const FOREIGN: NostrEvent = {
  id: '6233b8305013d47ee0427109601875126e9ccf832141e68194b723fd8ea8367a',
  pubkey: '3c72addb4fdf09af94f0c94d7fe92a386a7e70cf8a1d85916386bb2535c7b1b1',
  created_at: 1767225600,
  kind: 21059,
  tags: [
    ['p', '6360e856310ce5d294e8be33fc807077dc56ac80d95d9cd4ddbd21325eff73f7'],
    ['expiration', '1767225660'],
  ],
  content: [
    'AkREREREREREREREREREREREREREREREREREREREREREPq7YyCMMgPETpUy5nwbGFWxmWiZTbF9wp1cvK1f3jbI9HZkOfC+BWxlP6hiZR9TA28',
    'UB/U6svsGhjEadeclwtT53WaEpMh9qu8YCpooGW2rnccS+yGeFRDKqUP/OUEabonXNp80prBbrDgeEEzDN4vBomnCgbs2dzlky6v9j1hISIrnq',
    '5LnrVWHNbR4AwZGjn1JD/qg0h42uuJX7OikqQGkImtGjWB4liXcKLmoUtpGD3FGk3T8QG1av67ajOArdRskO3Hj4sE/LtyHKqGFY+luvpzvO2G',
    'LWJEQdbevs8PBBxn1xCehldWzaPOfOTZr+ihHkOqtxnCo2+TxyS7Mq1xxRjwu9rsrH5deVu0kv9FZg9F7XSy7hJFILgRWp/BaBIhvbuHq2J55Q',
    'vICjcH2DdyzvFvyVSIBwIzMytm1+4Lf/DMKAHuJXAuqvUH0ASW9V9r2Yo1VFwOFHy7BkklFksuEN6bm7b16l64PyVtJN5SKMriF8bkrCNXaPUK',
    'snmEDg1QnOxhh8dPbCgFFLwqhrhcxbrgGV0AUuJEZLbiCzLJSdKAODqOCf7kwER8RzHmsfGPtp5G8T0YpDnPQeU/3iBeoEKmIK66IGSPUWj7N3',
    '156/v5KQe1cohpcNCJvaOsOQiyPqkb19RuAFomCyhUY4ijsgMcCzM1FCVi1dgPsm7fE+UOVY00/rQYpjM4IPyym/ulf0tzPBGdzvnQjg9bs52d',
    '/hmsnjcf2zZZ/25CdjLAHIiX8tFIbOr4Sp/tgpk7WwAjPWQuZCPRKAg/1ZpDi+otZSUPCmAsyA3zLW6tCT3fvuFztQ9481MaKHEcihryN2McFp',
    'zgfFKiBn6WsKnBJ7i/iLHaiv+M9Vl8nvz93ip0QvAcFXfqASj3635R6w2OZcGaokdO3izMRmzny3YFyO9HdFhx0BSRoaFXP+xelv7NeN5VKs65',
    'TpZ97sYS9mxiXu5Im51fm/CJsbWn4+lCcTPiKXuNUkVFV8NrvDiT9BiXjJYflBK2/C78TB4ESp9KPvdRYX0p60zrn7/GMg0pzM+27hk/tHZzHq',
    'nUbmfpWdt8IIBg==',
  ].join(''),
  sig: '073b37b5ede69111a1656fa0897cb4dc900b9adcac04a6b98f991d5658b0fbc97a916761fb049fb27ac7ab059be215907653115bdc66e79fe664dc72f34ef936',
};

test('a signal that another program has sealed can be read for 20 seconds, and only by its recipient', () => {
  // The sample was sealed for this fixed key, so a generated one could not open it.
  const opening = { roomId, deviceSk: new Uint8Array(32).fill(0x12), now };
  const opened = openCallSignal(FOREIGN, opening);
  // Both the id and the sender come from the signed inner layer, so they differ from `FOREIGN.id`
  // and `FOREIGN.pubkey`, which belong to the throwaway key.
  expect(opened).toEqual({
    id: 'b56455e7bd54f4237d3d9ce79534f153466d844de7f06b75d18bca1fcb4a5feb',
    from: '4f355bdcb7cc0af728ef3cceb9615d90684bb5b2ca5f859ab0f0b704075871aa',
    signal: { type: 'health', rx: { camera: 'dead' }, gen: 2, conn: 'a1b2c3d4e5f60718', peerConn: '18070605f4e3d2c1' },
  });
  expect(openCallSignal(FOREIGN, { ...opening, now: now + 20 })).toEqual(opened);
  // A difference of exactly 20 seconds still passes and 21 fails, whether the reader's clock is
  // ahead or behind. The other two changes fail at the room check and at decryption.
  const others = [{ now: now + 21 }, { now: now - 21 }, { roomId: 'a'.repeat(64) }, { deviceSk: ben.secretKey }];
  for (const other of others) expect(openCallSignal(FOREIGN, { ...opening, ...other })).toBeNull();
});

test('only the recipient can read a signal, and relays see neither its sender nor its type', () => {
  // A valid map names each of the four roles once. It travels as a plain object and has to come
  // back as a Map.
  const slots = new Map([
    ['0', 'mic'],
    ['1', 'camera'],
    ['2', 'screen'],
    ['3', 'screen-audio'],
  ] as const);
  const signal = { type: 'offer', sdp: 'v=0', gen: 1, seq: 1, slots } as const;
  const sealing = { roomId, deviceSk: ann.secretKey, recipient: ben.pubkey, now };
  // The earlier limit wins: the usual lifetime would end at `now + 60`, so the tag must say `now +
  // 30`.
  const event = sealCallSignal(signal, { ...sealing, expiresAt: now + 30 });
  expect(openCallSignal(event, toBen)).toMatchObject({ from: ann.pubkey, signal });
  // The comparison is exact, so a tag of the inner layer such as `call-id` would fail here if it
  // leaked out. The recipient stays visible, because relays deliver by it.
  expect(event.tags).toEqual([
    ['p', ben.pubkey],
    ['expiration', String(now + 30)],
  ]);
  expect(JSON.stringify(event)).not.toMatch(new RegExp(`${ann.pubkey}|${roomId}`));
  expect(openCallSignal(event, { ...toBen, deviceSk: eve.secretKey })).toBeNull();
  // One more character breaks the outer signature, so the event is refused before anything is
  // decrypted.
  expect(openCallSignal({ ...event, content: `${event.content}A` }, toBen)).toBeNull();
});

test('a device cannot send for another one, nor pass on a signal to another one or in another room', () => {
  // Eve signs and encrypts the outer layer with her own key. This is allowed, since the outer
  // author says nothing about who sent the signal.
  const wrap = (inner: unknown, tags: string[][] = []) =>
    signEvent(
      {
        kind: 21059,
        created_at: now,
        tags,
        content: encryptNip44(JSON.stringify(inner), conversationKey(eve.secretKey, ben.pubkey)),
      },
      eve.secretKey,
    );
  const content = JSON.stringify({ type: 'sync', gen: 1, roomId });
  const said: UnsignedEvent = { kind: 20462, created_at: now, tags: [['p', ben.pubkey]], content };
  const inner = signEvent(said, ann.secretKey);
  const from = (event: NostrEvent) => openCallSignal(event, toBen)?.from;
  // Ann remains the sender although Eve wrapped the event. It also has no `call-id` tag, which is
  // optional as long as the content names the room.
  expect(from(wrap(inner))).toBe(ann.pubkey);
  expect(from(wrap({ ...inner, pubkey: eve.pubkey }))).toBeUndefined();
  // 17 tags are one more than the bound of 16.
  expect(from(wrap(inner, Array(17).fill(['a'])))).toBeUndefined();
  // Ann signs each of these correctly, so only the checks after the signature can refuse them:
  // another recipient, another room in the tag, the tag given twice even with the right room,
  // another room in the content, and content that is not JSON.
  const otherwise = [
    { tags: [['p', eve.pubkey]] },
    { tags: [...said.tags, ['call-id', 'a'.repeat(64)]] },
    { tags: [...said.tags, ['call-id', roomId], ['call-id', roomId]] },
    { content: JSON.stringify({ type: 'sync', gen: 1, roomId: 'a'.repeat(64) }) },
    { content: '[' },
  ];
  for (const change of otherwise) expect(from(wrap(signEvent({ ...said, ...change }, ann.secretKey)))).toBeUndefined();

  // the other form: unsigned, in a seal of the same author
  const sealed = (pubkey: string, change = {}) => {
    const rumour = { ...said, pubkey };
    // `change` comes last, so it can replace the computed id.
    const whole = JSON.stringify({ ...rumour, id: eventId(rumour), ...change });
    const seal = encryptNip44(whole, conversationKey(ann.secretKey, ben.pubkey));
    return wrap(signEvent({ kind: 13, created_at: now, tags: [], content: seal }, ann.secretKey));
  };
  expect(from(sealed(ann.pubkey))).toBe(ann.pubkey);
  // Ann's seal around an event that names Eve must fail, or Ann could speak for Eve.
  expect(from(sealed(eve.pubkey))).toBeUndefined();
  // A public key has the form of an id, so this fails only because it is not the hash of the
  // event.
  expect(from(sealed(ann.pubkey, { id: inner.pubkey }))).toBeUndefined();
});

test('all fields of a signal are read when they are valid', () => {
  const roles = ['mic', 'camera', 'screen', 'screen-audio'];
  // Pairs each media id with the role at the same index, so three ids leave one role out.
  const slots = (mids: readonly string[], named = roles) =>
    Object.fromEntries(mids.map((mid, index) => [mid, named[index]]));
  const points = (count: number, x = 1) => Array(count).fill({ x, y: 0 });
  const stroke = { op: 'stroke', shareId: 'x'.repeat(128), strokeId: 'one', points: points(128) };
  const drawn = (change: object) => ({ type: 'annotation', annotation: { ...stroke, ...change } });
  // Several of these sit exactly on a limit: 64 candidates of 2048 characters, a media id of 16, a
  // share id of 128 and 128 points. The unsound list steps one past each.
  const sound = [
    { type: 'ack', ack: 0 },
    { type: 'ice', candidates: Array(64).fill('x'.repeat(2048)), first: 1, seq: 64 },
    { type: 'offer', slots: slots(['0', '1', '2', 'x'.repeat(16)]), restart: true, conn: 'AB'.repeat(8) },
    { type: 'health', rx: { mic: 'ok' } },
    drawn({}),
    drawn({ op: 'clear', strokeId: '', points: undefined }),
  ];
  const unsound = [
    null,
    { type: 'other' },
    { type: 'sync' },
    { type: 'health' },
    { type: 'health', rx: {} },
    { type: 'health', rx: { mic: 'ill' } },
    { type: 'health', rx: { ear: 'ok' } },
    { type: 'ice', candidates: [] },
    { type: 'ice', candidates: Array(65).fill('x') },
    { type: 'ice', candidates: ['x'.repeat(2049)] },
    { type: 'ice', candidate: { candidate: '' } },
    { type: 'offer', slots: slots(['0', '1', '2']) },
    { type: 'offer', slots: slots(['0', '1', '2', '3'], ['mic', 'mic', 'screen', 'screen-audio']) },
    { type: 'offer', slots: slots(['0', '1', '2', 'x'.repeat(17)]) },
    { type: 'offer', restart: false },
    { type: 'offer', gen: 0 },
    { type: 'offer', seq: 1.5 },
    { type: 'offer', conn: 'ab' },
    { type: 'annotation' },
    drawn({ op: 'clear' }),
    drawn({ op: 'clear', strokeId: '' }),
    drawn({ strokeId: '' }),
    drawn({ shareId: 'x'.repeat(129) }),
    ...[points(1), points(129), points(2, 1.01), points(2, Number.NaN), [null, null], 'points'].map((each) =>
      drawn({ points: each }),
    ),
  ];
  // The message shows which entry failed. NaN appears in it as null, because JSON has no NaN.
  for (const signal of sound) expect(readCallSignal(signal), JSON.stringify(signal)).not.toBeNull();
  for (const signal of unsound) expect(readCallSignal(signal), JSON.stringify(signal)).toBeNull();
  // Depends on the position of the offer with the upper-case `conn` in `sound`.
  expect(readCallSignal(sound[2])?.conn).toBe('ab'.repeat(8));
});

test('strangers can make a device decrypt only a limited number of events, also after its clock was set back', async () => {
  const clock = createFakeClock();
  const limiter = createInboundSignalLimiter(clock);
  // 5000 attempts exceed both limits, so the count of admitted ones equals the limit.
  const admitted = (admit: () => boolean) => Array.from({ length: 5000 }, admit).filter(Boolean).length;
  const both = () => [admitted(limiter.admitUnwrap), admitted(() => limiter.admitSender('ann'))];
  expect(both()).toEqual([4096, 120]);
  await clock.pass(19_999);
  // One millisecond before the window ends nothing more gets in, but Ben has a count of his own
  // that Ann's cannot use up.
  expect([both(), limiter.admitSender('ben')]).toEqual([[0, 0], true]);
  await clock.pass(1);
  expect(both()).toEqual([4096, 120]);
  // Now the time lies before the start of both windows. If that did not begin new ones, everything
  // would stay blocked until the clock had caught up the hour.
  await clock.pass(-3_600_000);
  expect(both()).toEqual([4096, 120]);
  expect([limiter.admitEvent('one'), limiter.admitEvent('one')]).toEqual([true, false]);
});
