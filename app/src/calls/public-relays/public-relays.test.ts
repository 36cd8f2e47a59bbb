import { expect, test, vi } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { borrowPublicRelay } from './borrow-relay.ts';
import { createPublicCallRelays } from './public-call-relays.ts';

const URLS = ['turn:relay.example.org:3478'];

function createWorld() {
  const clock = createFakeClock();
  const store = deviceInMemory();
  const now = () => Math.floor(clock.nowMs() / 1000);

  function advert(operator: number, note = 'Hello'): NostrEvent {
    const tags = [
      ['d', 'wirrel-turn'],
      ['v', '1'],
      ['auth', 'public'],
      ['status', 'open'],
      ['expiration', `${now() + 7200}`],
    ];
    const content = JSON.stringify({
      credentials: 'https://relay.example.org/v1/public/credentials',
      urls: URLS,
      note,
    });
    return signEvent({ kind: 31_478, created_at: now(), tags, content }, new Uint8Array(32).fill(operator));
  }

  const answer = (changes: object = {}) => {
    const expiresAt = now() + 3600;
    const username = `${expiresAt}:pub-${'a'.repeat(24)}`;
    return Response.json({
      urls: [...URLS, 'turn:other.example'],
      username,
      credential: 'c2VjcmV0',
      expiresAt,
      ...changes,
    });
  };
  const load = vi.fn(async (_url: string, _request?: RequestInit) => answer());
  const search = vi.fn(async (): Promise<readonly NostrEvent[]> => [advert(1)]);
  const open = () => createPublicCallRelays({ store, clock, search, load: load as unknown as typeof fetch });
  return { clock, store, advert, answer, load, search, open };
}

test('nothing is asked before it is turned on, and nothing stays when it is turned off', async () => {
  const { store, search, open } = createWorld();
  const relays = open();
  await expect(relays.discover()).rejects.toThrow('off');
  relays.turn(true);
  const [relay] = await relays.discover();
  expect(relay).toMatchObject({ host: 'relay.example.org', note: 'Hello', isLastGood: false, hasNewKey: false });
  relays.select(relay?.key ?? '');
  relays.markGood(relay?.key ?? '');
  expect([open().isOn, open().chosen]).toEqual([true, relay?.key]);

  const late = relays.discover();
  relays.turn(false);
  expect([await late, relays.listing(), relays.chosen, store.keys()]).toEqual([[], [], null, []]);
  expect(search).toHaveBeenCalledTimes(2);
});

test('another operator at the address of a relay that has worked is told apart, and cannot hide behind signs', async () => {
  const { advert, search, open } = createWorld();
  const relays = open();
  relays.turn(true);
  const [first] = await relays.discover();
  relays.markGood(first?.key ?? '');
  search.mockResolvedValueOnce([advert(2, '\u202eolleH\u200b')]);
  const rows = await relays.discover();
  expect(rows.map(({ isLastGood, hasNewKey, note }) => [isLastGood, hasNewKey, note])).toEqual([
    [true, false, 'Hello'],
    [false, true, 'olleH'],
  ]);
});

test('a login counts only as its relay may give it', async () => {
  const { clock, answer, load, open } = createWorld();
  const relays = open();
  relays.turn(true);
  const [{ key } = { key: '' }] = await relays.discover();
  const seconds = clock.nowMs() / 1000;
  const wrong = [
    { expiresAt: seconds + 3661 },
    { username: `${seconds + 1}:pub-${'a'.repeat(24)}` },
    { credential: 'a'.repeat(65) },
    { urls: ['turn:other.example'] },
  ];
  for (const changes of wrong) {
    load.mockResolvedValueOnce(answer(changes));
    await expect(relays.login(key)).rejects.toThrow('did not issue a login');
  }
  load.mockResolvedValueOnce(new Response(null, { status: 429 }));
  await expect(relays.login(key)).rejects.toThrow('busy');
  expect((await relays.login(key)).urls).toEqual(URLS);
  expect(load.mock.lastCall?.[1]).toMatchObject({ body: '{"v":1}', credentials: 'omit', redirect: 'error' });

  const asked = load.mock.calls.length;
  await relays.login(key);
  expect(load).toHaveBeenCalledTimes(asked);
  await clock.pass(3_480_000);
  await relays.login(key);
  expect(load).toHaveBeenCalledTimes(asked + 1);
});

test('a call gets a login of the chosen relay, renews it, and hears when that fails', async () => {
  const { clock, load, open } = createWorld();
  const relays = open();
  relays.turn(true);
  const [{ key } = { key: '' }] = await relays.discover();
  relays.select(key);
  const [apply, notice] = [vi.fn(), vi.fn()];
  const life = createLife();
  const needs = { relays, clock, random: () => 0, hidesAddress: true, apply, notice };
  await borrowPublicRelay(life, needs);
  expect([apply.mock.calls.length, relays.listing()[0]?.isLastGood]).toEqual([1, true]);
  await clock.pass(1_800_000);
  expect(apply).toHaveBeenCalledTimes(2);

  load.mockImplementation(async () => new Response(null, { status: 429 }));
  await clock.pass(3_600_000);
  expect(apply).toHaveBeenLastCalledWith(null);
  expect(notice.mock.calls.flat()).toEqual([
    expect.stringContaining('did not renew its login'),
    expect.stringContaining('will not switch to a direct connection'),
  ]);
  await life.close();

  await borrowPublicRelay(createLife(), needs);
  expect(notice).toHaveBeenLastCalledWith(expect.stringContaining('did not answer'));
});
