import { expect, test } from 'vitest';
import { createFakeClock, passWhile } from '../../../testing/fake-clock.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { isNewer, type NostrEvent, signEvent } from '../../nostr/event.ts';
import { copyEvents } from '../../nostr/event-copies.ts';
import type { StoredQuery } from '../../session/kit.ts';
import { A, B } from './relays-fixture.ts';
import { type ManifestRead, readNewestStashManifest, SilentRelayError, STASH_MANIFEST_KIND } from './stash-manifest.ts';

const START = 1_767_225_600;
const ann = new Uint8Array(32).fill(1);
const person = publicKeyOf(ann);

const manifest = (created_at: number, entries = 'sealed', tags = [['d', 'plosket']]): NostrEvent => {
  const content = JSON.stringify({ v: 2, wrappedVaultKey: 'key', entries });
  return signEvent({ kind: STASH_MANIFEST_KIND, created_at, tags, content }, ann);
};

type Relay = { held: NostrEvent | null; isAway?: boolean; losesAll?: boolean; answersFromMemory?: boolean };

/** Two relays, and a device that reads from them. */
function recovery(a: Relay, b: Relay = { held: null }) {
  const relays = new Map([
    [A, a],
    [B, b],
  ]);
  const clock = createFakeClock();
  const remembered = new Map<string, { readonly held: NostrEvent | null; readonly until: number }>();

  /** Some relays give the same answer to the same question for a second. */
  function answer(url: string, { held, answersFromMemory }: Relay): NostrEvent | null {
    if (!answersFromMemory) return held;
    const known = remembered.get(url);
    if (known && clock.steadyMs() < known.until) return known.held;
    remembered.set(url, { held, until: clock.steadyMs() + 1_000 });
    return held;
  }

  const query: StoredQuery = async (_filters, onEvent) => {
    for (const [url, relay] of relays) {
      const event = answer(url, relay);
      if (event) onEvent(event, url);
    }
    const unavailable = [...relays].filter(([, { isAway }]) => isAway).map(([url]) => url);
    const queried = [...relays.keys()];
    return { queried, unavailable, eosed: queried.filter((url) => !unavailable.includes(url)) };
  };
  const giveBack = async (event: NostrEvent) => {
    for (const relay of relays.values()) {
      if (!relay.losesAll && (!relay.held || isNewer(event, relay.held))) relay.held = event;
    }
    return [];
  };
  let silentSince: ReadonlyMap<string, number> = new Map();
  const silence = {
    load: async () => silentSince,
    async save(now: ReadonlyMap<string, number>) {
      silentSince = now;
    },
  };
  async function read(needs: Partial<ManifestRead> = {}) {
    const reading = readNewestStashManifest({ person, query, clock, giveBack, silence, ...needs });
    await passWhile(clock, reading);
    return reading;
  }
  return { read, clock };
}

test('the newest manifest holds, and of two from one second that with the lower id', async () => {
  const [one, two] = [manifest(START, 'one'), manifest(START, 'two')];
  const [lower, higher] = one.id < two.id ? [one, two] : [two, one];
  const found = await recovery({ held: higher }, { held: lower }).read({ previous: higher });
  expect(found).toMatchObject({ event: lower, doc: { v: 2, wrappedVaultKey: 'key' }, sources: { eosed: [A, B] } });
  expect((await recovery({ held: lower }, { held: manifest(START + 1) }).read()).event?.created_at).toBe(START + 1);
  expect(await recovery({ held: null }).read()).toMatchObject({ event: null, doc: null });
});

test('relays that have lost the latest manifest get it back; one that still shows an older one hides something', async () => {
  const previous = manifest(START);
  const old = manifest(START - 1);
  for (const held of [null, old]) {
    expect((await recovery({ held }).read({ previous })).event).toEqual(previous);
    const hiding = recovery({ held, losesAll: true }, { held, losesAll: true });
    await expect(hiding.read({ previous })).rejects.toThrow('rollback or withholding');
    // this one has taken it, and does not say so yet
    const slow = recovery({ held, answersFromMemory: true }, { held, answersFromMemory: true });
    expect((await slow.read({ previous })).event).toEqual(previous);
  }
});

test('an older manifest on one relay hides no newer one of which another has only a copy left', async () => {
  const day = 86_400;
  const newer = manifest(START - 40 * day);
  const [copy = null] = copyEvents([newer], { account: person, subject: 'boards' }, newSecretKey(), START);
  const found = await recovery({ held: manifest(START - 60 * day) }, { held: copy }).read();
  expect(found.event).toEqual(newer);
});

test.each([
  ['says nothing', null],
  ['breaks off in the middle of its answer', manifest(START - 1)],
])('a relay that %s stops counting after two minutes, and counts again once it answers', async (_what, held) => {
  const silent: Relay = { held, isAway: true };
  const newest = manifest(START);
  const { read, clock } = recovery({ held: newest }, silent);
  await expect(read()).rejects.toThrow(SilentRelayError);
  await clock.pass(110_000);
  await expect(read()).rejects.toThrow(SilentRelayError);
  await clock.pass(10_000);
  expect(await read()).toMatchObject({ event: newest, sources: { queried: [A, B], eosed: [A], unavailable: [B] } });

  silent.isAway = false;
  await read();
  silent.isAway = true;
  await expect(read()).rejects.toThrow(SilentRelayError);

  const { read: readOffline, clock: later } = recovery(silent, silent);
  for (const waitMs of [0, 600_000]) {
    await later.pass(waitMs);
    await expect(readOffline()).rejects.toThrow('lacks a real EOSE');
  }
});

test.each([
  ['a date ahead', { held: manifest(START + 400) }, {}, 'Stash manifest is ahead of the local clock'],
  ['other tags', { held: manifest(START, 'sealed', [['d', 'plosket'], ['x']]) }, {}, 'has unsupported tags'],
  ['an empty list', { held: manifest(START, '') }, {}, 'Authenticated stash manifest is malformed'],
  ['a forged memory', { held: null }, { previous: { ...manifest(START), sig: '00'.repeat(64) } }, 'Invalid retained'],
])('%s is no answer', async (_what, relay, needs, problem) => {
  await expect(recovery(relay).read(needs)).rejects.toThrow(problem);
});
