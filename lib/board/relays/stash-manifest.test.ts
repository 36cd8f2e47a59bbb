import { expect, test } from 'vitest';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { isNewer, type NostrEvent, signEvent } from '../../nostr/event.ts';
import type { StoredQuery } from '../../session/kit.ts';
import { A, B } from './relays-fixture.ts';
import { type ManifestRead, readNewestStashManifest, STASH_MANIFEST_KIND } from './stash-manifest.ts';

const START = 1_767_225_600;
const DAY = 86_400;
const ann = new Uint8Array(32).fill(1);
const person = publicKeyOf(ann);

const manifest = (created_at: number, entries = 'sealed', tags = [['d', 'plosket']]): NostrEvent => {
  const content = JSON.stringify({ v: 2, wrappedVaultKey: 'key', entries });
  return signEvent({ kind: STASH_MANIFEST_KIND, created_at, tags, content }, ann);
};

type Relay = { held: NostrEvent | null; isAway?: boolean; losesAll?: boolean };

/** Two relays, and a device that reads from them. */
function recovery(a: Relay, b: Relay = { held: null }) {
  const relays = new Map([
    [A, a],
    [B, b],
  ]);
  const query: StoredQuery = async (_filters, onEvent) => {
    for (const [url, { held }] of relays) if (held) onEvent(held, url);
    const unavailable = [...relays].filter(([, { isAway }]) => isAway).map(([url]) => url);
    const queried = [...relays.keys()];
    return { queried, unavailable, eosed: queried.filter((url) => !unavailable.includes(url)) };
  };
  const publish = async (event: NostrEvent) => {
    for (const relay of relays.values()) {
      if (!relay.losesAll && (!relay.held || isNewer(event, relay.held))) relay.held = event;
    }
  };
  let silentSince: ReadonlyMap<string, number> = new Map();
  const silence = {
    load: async () => silentSince,
    async save(now: ReadonlyMap<string, number>) {
      silentSince = now;
    },
  };
  const read = (needs: Partial<ManifestRead> = {}) =>
    readNewestStashManifest({ person, query, publish, silence, now: START, ...needs });
  return { read };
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
  }
});

test('a relay that has been silent for a day no longer keeps a person from their boards', async () => {
  const gone: Relay = { held: null, isAway: true };
  const { read } = recovery({ held: manifest(START) }, gone);
  await expect(read()).rejects.toThrow('incomplete');
  await expect(read({ now: START + DAY - 1 })).rejects.toThrow('incomplete');
  expect((await read({ now: START + DAY })).sources).toEqual({ queried: [A, B], eosed: [A], unavailable: [B] });

  gone.isAway = false;
  await read({ now: START + DAY });
  gone.isAway = true;
  await expect(read({ now: START + DAY + 1 })).rejects.toThrow('incomplete');

  const { read: readOffline } = recovery(gone, gone);
  for (const now of [START, START + 2 * DAY]) await expect(readOffline({ now })).rejects.toThrow('lacks a real EOSE');
});

test.each([
  ['a relay that breaks off', { held: manifest(START), isAway: true }, {}, 'Stash manifest query is incomplete'],
  ['a date ahead', { held: manifest(START + 301) }, {}, 'Stash manifest is ahead of the local clock'],
  ['other tags', { held: manifest(START, 'sealed', [['d', 'plosket'], ['x']]) }, {}, 'has unsupported tags'],
  ['an empty list', { held: manifest(START, '') }, {}, 'Authenticated stash manifest is malformed'],
  ['a forged memory', { held: null }, { previous: { ...manifest(START), sig: '00'.repeat(64) } }, 'Invalid retained'],
])('%s is no answer', async (_what, relay, needs, problem) => {
  await expect(recovery(relay).read({ now: START, ...needs })).rejects.toThrow(problem);
});
