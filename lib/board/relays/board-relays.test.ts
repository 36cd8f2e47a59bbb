import { expect, test, vi } from 'vitest';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { A, B, relayOnClock, scriptedRelays } from './relays-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));

const START = 1_767_225_600;
const [ann, bob] = [1, 2].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array];
const TAG = 'aa'.repeat(32);
const UPDATES = { kinds: [BOARD_UPDATE_KIND], '#d': [TAG] };

const edit = (secretKey: Uint8Array, created_at: number, content = `${created_at}`): NostrEvent =>
  signEvent({ kind: BOARD_UPDATE_KIND, created_at, tags: [['d', TAG]], content }, secretKey);

/** A relay gives what has the same date by its id, so this comes first. */
const junk = (created_at: number, index: number): NostrEvent => ({
  ...edit(ann, created_at),
  id: `${created_at}${index}`.padStart(64, '0'),
  pubkey: 'ee'.repeat(32),
});

const isFromMember = ({ pubkey }: NostrEvent) => pubkey !== 'ee'.repeat(32);

test('all edits are read behind thousands of strangers’ events, from a relay that gives 500 at once', async () => {
  const known = new Set<string>();
  const { relay, relays, settled } = relayOnClock({ isFromMember, signers: () => known });
  const edits = Array.from({ length: 1_200 }, (_, index) => edit(index % 2 ? ann : bob, START - 60 * index));
  const flooded = START - 60 * 700;
  const strangers = [
    ...Array.from({ length: 1_400 }, (_, index) => junk(START - 7 * index, index)),
    ...Array.from({ length: 600 }, (_, index) => junk(flooded, index)),
  ];
  for (const event of [...edits, ...strangers]) relay.take(event);

  const read = async (limit?: number) => {
    const heard: string[] = [];
    const outcome = await settled(
      relays.stored([limit === undefined ? UPDATES : { ...UPDATES, limit }], ({ content }, source) => {
        expect(source).toBe(A);
        heard.push(content);
      }),
    );
    expect(outcome).toEqual({ queried: [A], eosed: [A], unavailable: [] });
    return heard;
  };
  const all = edits.map(({ content }) => content);
  const found = await read();
  expect(found.toSorted()).toEqual(all.toSorted());
  expect(await read(50)).toEqual(all.slice(0, 50));
});

test('a second full of strangers’ events counts as read only once a member is known who may have written in it', async () => {
  const known: string[] = [];
  const { relay, relays, settled } = relayOnClock({ isFromMember, signers: () => known });
  const hidden = edit(ann, START);
  for (const event of [hidden, ...Array.from({ length: 600 }, (_, index) => junk(START, index))]) relay.take(event);
  const heard: NostrEvent[] = [];
  const read = () => settled(relays.stored([UPDATES], (event) => heard.push(event)));
  expect([(await read()).unavailable, heard]).toEqual([[A], []]);
  known.push(hidden.pubkey);
  expect([(await read()).eosed, heard]).toEqual([[A], [hidden]]);
});

test('a relay may take its time with a long answer, but not fall silent', async () => {
  const { clock, relays, latest } = scriptedRelays([A, B]);
  const heard: string[] = [];
  const reading = relays.stored([{ ...UPDATES, limit: 4 }], ({ content }, source) =>
    heard.push(`${source} ${content}`),
  );
  for (const address of [A, B]) latest(address).open();
  await clock.pass(0);
  for (const content of ['4', '3', '2', '1']) {
    latest().say('EVENT', latest().request, edit(ann, START + Number(content), content));
    await clock.pass(10_000);
  }
  latest().say('EOSE', latest().request);
  expect(await reading).toEqual({ queried: [A, B], eosed: [A], unavailable: [B] });
  expect(heard).toEqual(['4', '3', '2', '1'].map((content) => `${A} ${content}`));
  expect(latest(B).all('CLOSE')).toHaveLength(1);
});

test.each([
  ['cannot be reached', false, 2_200],
  ['accepts the connection and says nothing', true, 15_000],
])('a person who joins waits once for a relay that %s, and not again', async (_what, isOpen, waitMs) => {
  const { clock, relays, latest } = scriptedRelays([A, B]);
  const ask = async (mostMs: number) => {
    const outcome = vi.fn();
    void relays.storedSoon([UPDATES], () => {}).then(outcome);
    if (latest().readyState === 0) latest().open();
    if (isOpen && latest(B).readyState === 0) latest(B).open();
    await clock.pass(0);
    latest().say('EOSE', latest().request);
    await clock.pass(mostMs);
    return outcome.mock.calls.flat();
  };
  const left = { queried: [A, B], eosed: [A], unavailable: [B] };
  expect(await ask(waitMs)).toEqual([left]);
  expect(await ask(200)).toEqual([left]);
});

test('a person who joins hears a slow relay, also when another one accepts the connection at once and says nothing', async () => {
  const { clock, relays, latest } = scriptedRelays([A, B]);
  const reading = relays.storedSoon([UPDATES], () => {});
  latest(B).open();
  await clock.pass(5_000);
  latest().open();
  await clock.pass(0);
  latest().say('EOSE', latest().request);
  await clock.pass(10_000);
  expect((await reading).eosed).toEqual([A]);
});

test.each([
  ['asks for a pause', 'CLOSED', 'rate-limited: slow down'],
  ['hangs up', 'cut'],
])('a relay that %s in the middle is asked to go on', async (_what, last, ...reason) => {
  const { clock, relays, latest } = scriptedRelays();
  const reading = relays.stored([UPDATES], () => {});
  latest().open();
  await clock.pass(0);
  latest().say('EVENT', latest().request, edit(ann, START));
  latest().say('EOSE', latest().request);
  await clock.pass(0);
  if (last === 'cut') latest().cut();
  else latest().say(last, latest().request, ...reason);
  await clock.pass(6_000);
  if (last === 'cut') latest().open();
  await clock.pass(0);
  expect(latest().all('REQ').at(-1)?.[2]).toMatchObject({ until: START });
  latest().say('EOSE', latest().request);
  expect((await reading).eosed).toEqual([A]);
});

test('a query ends with its caller, and with an event that the caller could not take', async () => {
  const { clock, relays, latest } = scriptedRelays([A, B]);
  const user = new AbortController();
  const aborted = relays.stored([UPDATES], () => {}, user.signal);
  const thrown = relays.stored([UPDATES], () => {
    throw new Error('too many');
  });
  for (const address of [A, B]) latest(address).open();
  await clock.pass(0);
  latest().say('EVENT', latest().request, edit(ann, START));
  latest().say('EOSE', latest().request);
  await expect(thrown).rejects.toThrow('too many');
  user.abort(new Error('left the board'));
  await expect(aborted).rejects.toThrow('left the board');
  await clock.pass(0);
  for (const address of [A, B]) expect(latest(address).all('CLOSE')).toHaveLength(2);
  await expect(relays.stored([], () => {})).rejects.toThrow('needs a filter');
  await expect(relays.stored([{ '#d': ['x'.repeat(65_536)] }], () => {})).rejects.toThrow('too large');
});

test('only relays that a board can name are opened, each once', async () => {
  const open = (...addresses: string[]) => scriptedRelays(addresses);
  const { clock, relays, latest } = open('wss://B.example', B);
  const reading = relays.stored([UPDATES], () => {});
  latest(B).open();
  await clock.pass(0);
  latest(B).say('CLOSED', latest(B).request, 'error: busy');
  expect(await reading).toEqual({ queried: [B], eosed: [], unavailable: [B] });
  expect(() => open('ws://b.example/')).toThrow('Invalid query relay');
  expect(() => open()).toThrow('one to sixteen');
  expect(() => open(...Array.from({ length: 17 }, (_, index) => `wss://${index}.example/`))).toThrow('one to sixteen');
});

test('the live line tells what is new, and whether anything is missed', async () => {
  const { clock, relay, relays } = relayOnClock();
  relay.take(edit(ann, START, 'old'));
  const told: unknown[] = [];
  const end = relays.live([UPDATES], {
    event: ({ content }, source) => told.push([content, source]),
    line: (source, isOpen) => told.push([isOpen, source]),
  });
  await clock.pass(1_000);
  relay.take(edit(ann, START, 'new'));
  await clock.pass(1_000);
  relay.cut();
  await clock.pass(20_000);
  relay.take(edit(ann, START, 'newer'));
  await clock.pass(1_000);
  end();
  relay.take(edit(ann, START, 'too late'));
  await clock.pass(1_000);
  expect(told).toEqual([true, 'new', false, true, 'newer'].map((each) => [each, A]));
});
