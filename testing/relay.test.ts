/*
 * Runs the local relay on real sockets and checks what its clients see of it, from filters and
 * deletion to limits and closing. All but the last two tests get a relay and a client from
 * `connect`, and read the stock back with `ask`. A refused event makes `publish` reject and a
 * refused question makes `ask` reject, so refusals are checked by their reason. Times are offsets
 * from START, which fixes the order of events.
 */
import { once } from 'node:events';
import { appendFileSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { connect as dial } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { nip77 } from 'nostr-tools';
import type { Filter } from 'nostr-tools/filter';
import { type EventTemplate, finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { Relay } from 'nostr-tools/relay';
import { expect, onTestFinished, test } from 'vitest';
import { type RelayOptions, startRelay } from './relay.ts';
import { PUBLIC_RELAY } from './relay-limits.ts';

const [ann, bob] = [generateSecretKey(), generateSecretKey()];
const START = 1_700_000_000;

/**
 * The id is a hash of the fields, so signing the same fields with the same key twice gives the
 * same id. The test with a file relies on this to name an event that was never sent.
 */
const sign = (key: Uint8Array, event: Partial<EventTemplate>) =>
  finalizeEvent({ kind: 1, created_at: START, tags: [], content: '', ...event }, key);

async function connect(options: RelayOptions = {}) {
  const server = await startRelay(options);
  onTestFinished(server.close);
  const relay = await Relay.connect(server.url);
  onTestFinished(() => relay.close());
  return { server, relay };
}

/** The contents of what the relay holds, in the order in which it gives them. */
const ask = (relay: Relay, ...filters: Filter[]) =>
  new Promise<string[]>((resolve, reject) => {
    const found: string[] = [];
    const question = relay.subscribe(filters, {
      onevent: (event) => found.push(event.content),
      onclose: (reason) => reject(new Error(reason)),
      oneose: () => {
        // Resolving comes first because closing calls `onclose` too: its reject then finds the
        // promise settled and does nothing. The other way round, each question would fail.
        resolve(found);
        question.close();
      },
    });
  });

test('a filter gives what it names, newest first, up to its limit', async () => {
  const { relay } = await connect();
  const hello = (content: string, created_at: number, room: string) =>
    relay.publish(sign(ann, { content, created_at, tags: [['h', room]] }));
  await hello('first', START, 'a');
  await hello('second', START + 1, 'b');
  await hello('third', START + 2, 'a');

  expect(await ask(relay, { '#h': ['a'] })).toEqual(['third', 'first']);
  expect(await ask(relay, { kinds: [1], limit: 2 })).toEqual(['third', 'second']);
  expect(await ask(relay, { '#h': ['b'] }, { since: START + 1 })).toEqual(['third', 'second']);
  expect(await ask(relay, { search: 'SEC' })).toEqual(['second']);
  expect(await relay.count([{ '#h': ['a'] }], {})).toBe(2);
});

test('an open subscription gets new events that match it, also those that are never stored', async () => {
  const { relay } = await connect();
  const heard: string[] = [];
  relay.subscribe([{ '#h': ['a'] }], { onevent: (event) => heard.push(event.content) });
  await relay.publish(sign(bob, { content: 'other room', tags: [['h', 'b']] }));
  await relay.publish(sign(bob, { content: 'typing', kind: 20_001, tags: [['h', 'a']] }));
  await relay.publish(sign(bob, { content: 'hello', tags: [['h', 'a']] }));

  await expect.poll(() => heard).toEqual(['typing', 'hello']);
  expect(await ask(relay, { kinds: [20_001] })).toEqual([]);
});

test.each([
  { name: 'replaceable', kind: 10_002, tags: [] },
  { name: 'addressable', kind: 30_078, tags: [['d', 'settings']] },
])('of a $name event only the newest stays', async ({ kind, tags }) => {
  const { relay } = await connect();
  const write = (key: Uint8Array, content: string, created_at: number) =>
    relay.publish(sign(key, { kind, tags, content, created_at }));
  await write(ann, 'old', START);
  await write(ann, 'new', START + 2);
  // The relay answers an outdated event with ok, as a kind of duplicate, so this publish resolves
  // although nothing is stored.
  await write(ann, 'late', START + 1);
  await write(bob, "bob's", START);
  expect(await ask(relay, { kinds: [kind] })).toEqual(['new', "bob's"]);

  const address = `${kind}:${getPublicKey(ann)}:${tags[0]?.[1] ?? ''}`;
  // The deletion covers versions up to its own time: START + 1 is blocked, while START + 4 gets
  // in.
  await relay.publish(sign(ann, { kind: 5, created_at: START + 3, tags: [['a', address]] }));
  await expect(write(ann, 'again', START + 1)).rejects.toThrow('blocked');
  await write(ann, 'anew', START + 4);
  expect(await ask(relay, { kinds: [kind] })).toEqual(['anew', "bob's"]);
});

test('only the author deletes an event, and it does not come back', async () => {
  const { relay } = await connect();
  const note = sign(ann, { content: 'note' });
  await relay.publish(note);
  await relay.publish(sign(bob, { kind: 5, tags: [['e', note.id]] }));
  expect(await ask(relay, { ids: [note.id] })).toEqual(['note']);

  await relay.publish(sign(ann, { kind: 5, tags: [['e', note.id]] }));
  expect(await ask(relay, { ids: [note.id] })).toEqual([]);
  await expect(relay.publish(note)).rejects.toThrow('blocked');
});

test('an event ends when it expires', async () => {
  let now = START;
  const { relay } = await connect({ now: () => now });
  const tags = [['expiration', `${START + 10}`]];
  await relay.publish(sign(ann, { content: 'brief', tags }));
  expect(await ask(relay, {})).toEqual(['brief']);
  // This lands exactly on the expiration second: the event has to be gone from that second on, not
  // one later.
  now += 10;
  expect(await ask(relay, {})).toEqual([]);
  await expect(relay.publish(sign(ann, { content: 'too late', tags }))).rejects.toThrow('expired');
});

test('a forged event, an oversized message and nonsense are refused, and the relay goes on', async () => {
  const { server, relay } = await connect();
  // Id and signature still belong to 'mine', so the shape is right and only verification can tell.
  const forged = { ...sign(ann, { content: 'mine' }), content: 'forged' };
  await expect(relay.publish(forged)).rejects.toThrow('invalid');

  const notices: string[] = [];
  relay.onnotice = (notice) => notices.push(notice);
  // Broken JSON, no type, an unknown filter field, an event without an id: each fails in
  // readClientMessage and brings one notice, hence four.
  for (const nonsense of ['{', '[]', '["REQ","a",{"kindz":[1]}]', '["EVENT",{}]']) await relay.send(nonsense);
  await expect.poll(() => notices.length).toBe(4);

  await relay.send(`["REQ","${'x'.repeat(5_000_000)}"]`);
  await expect.poll(() => relay.connected).toBe(false);
  const again = await Relay.connect(server.url);
  expect(await ask(again, {})).toEqual([]);
  again.close();
});

test('a relay that asks clients to sign in does nothing else for them before', async () => {
  const { relay } = await connect({ auth: true });
  await expect(relay.publish(sign(ann, {}))).rejects.toThrow('auth-required');
  await expect(ask(relay, {})).rejects.toThrow('auth-required');
  // The relay sent its challenge on connecting, ahead of both refusals, so the client holds it by
  // now.
  await relay.auth(async (event) => finalizeEvent(event, ann));
  await relay.publish(sign(ann, { content: 'in' }));
  expect(await ask(relay, {})).toEqual(['in']);
});

test('a relay that guards only private messages asks a client to sign in once it wants to read some', async () => {
  const { relay } = await connect({ auth: 'private-messages' });
  const wrap = (to: Uint8Array) =>
    relay.publish(sign(bob, { kind: 1059, content: 'sealed', tags: [['p', getPublicKey(to)]] }));
  const read = (of: Uint8Array) => ask(relay, { kinds: [1059], '#p': [getPublicKey(of)] });
  await Promise.all([ann, bob].map(wrap));
  expect(await ask(relay, { kinds: [1] })).toEqual([]);
  // Publishing wraps and asking for other kinds bring no challenge, so there is nothing to sign
  // yet. The refused read below makes the relay send one just ahead of its refusal.
  await expect(relay.auth(async (event) => finalizeEvent(event, ann))).rejects.toThrow('no challenge');
  await expect(read(ann)).rejects.toThrow('auth-required');
  await relay.auth(async (event) => finalizeEvent(event, ann));
  expect(await read(ann)).toEqual(['sealed']);
  await expect(read(bob)).rejects.toThrow('restricted');
});

test('a client and the relay learn which events the other one lacks', async () => {
  const { relay } = await connect();
  const mine = sign(ann, { content: 'mine' });
  const theirs = sign(ann, { content: 'theirs' });
  const both = Array.from({ length: 40 }, (_, index) => sign(ann, { content: 'both', created_at: START + index }));
  // Relay and client hold 41 events each and share 40 of them, so each side lacks exactly one.
  for (const event of [theirs, ...both]) await relay.publish(event);

  const held = new nip77.NegentropyStorageVector();
  for (const { created_at, id } of [mine, ...both]) held.insert(created_at, id);
  held.seal();
  const lacking = { here: [] as string[], there: [] as string[] };
  await new Promise<unknown>((resolve, reject) => {
    const sync = new nip77.NegentropySync(
      relay,
      held,
      { kinds: [1] },
      {
        onneed: (id) => lacking.here.push(id),
        onhave: (id) => lacking.there.push(id),
        onclose: resolve,
      },
    );
    sync.start().catch(reject);
  });
  expect(lacking).toEqual({ here: [theirs.id], there: [mine.id] });
});

test('a test can refuse a message or let it vanish', async () => {
  const { relay } = await connect({
    refuse: ([type, subject]) => {
      // A string refuses with that reason, null drops the message without an answer, undefined
      // lets the relay go on as usual.
      if (type === 'EVENT') return subject.content === 'lost' ? null : 'rate-limited: slow down';
      return undefined;
    },
  });
  await expect(relay.publish(sign(ann, {}))).rejects.toThrow('rate-limited');
  // No answer will come for the lost event, so only the client's own timeout ends the wait.
  relay.publishTimeout = 50;
  await expect(relay.publish(sign(ann, { content: 'lost' }))).rejects.toThrow('timed out');
  expect(await ask(relay, {})).toEqual([]);
});

test('a relay with a file goes on where its killed predecessor stopped', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quendle-relay-'));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  const file = join(folder, 'events');
  const first = await connect({ file });
  // JSON.stringify leaves this character as it is, so a reader of the file that broke lines at it
  // would tear the event apart.
  const note = sign(ann, { content: 'a line break of its own kind:\u2028' });
  await first.relay.publish(note);
  // Each event replaces the one before, so 49 of these 50 are dead weight in the file. The next
  // start is expected to shed them, which the size check below measures.
  for (let age = 0; age < 50; age++) {
    await first.relay.publish(sign(ann, { kind: 0, content: `${age}`, created_at: START + age }));
  }
  // Deletes an event that the relay has never seen. Its id must survive the restart for the later
  // publish of 'gone' to be blocked.
  await first.relay.publish(
    sign(ann, { kind: 5, created_at: START, tags: [['e', sign(ann, { content: 'gone' }).id]] }),
  );
  const size = statSync(file).size;
  appendFileSync(file, '\n{"id":"cut off in the mid'); // nothing was closed or written at the end

  const second = await connect({ file });
  expect(statSync(file).size).toBeLessThan(size / 5);
  await second.relay.publish(sign(bob, { content: 'next', created_at: START + 100 }));
  await expect(second.relay.publish(sign(ann, { content: 'gone' }))).rejects.toThrow('blocked');

  // A third start shows that what the second one wrote after the torn end can be read as well.
  const third = await connect({ file });
  expect(await ask(third.relay, { kinds: [0, 1] })).toEqual(['next', '49', note.content]);
});

test('over its limits the relay says no as widespread ones do, often without naming a question', async () => {
  const server = await startRelay({
    limits: { ...PUBLIC_RELAY, subscriptions: 2, framesAMinute: 10 },
    // The path stands for the address: the two lines of 'ann' share one count of frames, 'bob' has
    // his own.
    addressOf: ({ url = '' }) => url,
    // The clock stands still, so the count does not fade and each frame adds exactly one.
    now: () => START,
  });
  onTestFinished(server.close);
  const [first, second, elsewhere] = (await Promise.all(
    ['ann', 'ann', 'bob'].map(async (address) => {
      const socket = new WebSocket(server.url + address);
      onTestFinished(() => socket.close());
      const heard: unknown[][] = [];
      socket.onmessage = ({ data }) => heard.push(JSON.parse(data));
      await new Promise((resolve) => socket.addEventListener('open', resolve));
      return { heard, say: (...frame: unknown[]) => socket.send(JSON.stringify(frame)) };
    }),
  )) as [Line, Line, Line];

  for (const id of ['a', 'b', 'c']) first.say('REQ', id, { kinds: [1] });
  // Eleven filters are one more than PUBLIC_RELAY allows. The refusal leaves the earlier 'b' open,
  // so it still gets events.
  first.say('REQ', 'b', ...Array(11).fill({ kinds: [1] }));
  // The first four each go over one bound: 61 seconds against 60, 901 against 900, a content that
  // alone fills the 65,536 bytes, 1,025 bytes against 1,024. The last is as old as the first but
  // not ephemeral, so it is taken.
  const events = [
    sign(ann, { kind: 20_001, created_at: START - 61 }),
    sign(ann, { created_at: START + 901 }),
    sign(ann, { content: 'x'.repeat(65_536) }),
    sign(ann, { tags: [['t', 'x'.repeat(1_025)]] }),
    sign(ann, { created_at: START - 61 }),
  ];
  for (const event of events) first.say('EVENT', event);
  const most = 'Number of subscriptions must be less than or equal to 2';
  // Nine frames bring nine answers, and the last event also goes to 'a' and 'b', which makes 11.
  // Waiting for them ensures that all nine are counted before the second line speaks.
  await expect.poll(() => first.heard).toHaveLength(11);
  expect(first.heard.filter(([type]) => type !== 'EVENT')).toEqual([
    ['EOSE', 'a'],
    ['EOSE', 'b'],
    ['NOTICE', `Subscription rejected: Too many subscriptions: ${most}`],
    ['NOTICE', 'invalid: REQ message must contain at most 12 elements'],
    ['OK', events[0]?.id, false, 'invalid: ephemeral event expired'],
    ['OK', events[1]?.id, false, 'invalid: created_at too late'],
    ['OK', events[2]?.id, false, 'invalid: event too large'],
    ['OK', events[3]?.id, false, 'invalid: tag value too large'],
    ['OK', events[4]?.id, true, ''],
  ]);

  // This is the tenth frame of 'ann', still within the limit and without an answer. The REQ after
  // it is the eleventh and gets refused, while for 'bob' it is the first.
  second.say('CLOSE', 'a');
  for (const line of [second, elsewhere]) line.say('REQ', 'd', { kinds: [2] });
  await expect.poll(() => [second.heard, elsewhere.heard]).toEqual([[['NOTICE', 'rate limited']], [['EOSE', 'd']]]);
});

test('a relay ends also while a client is still connecting', async () => {
  const server = await startRelay();
  const { port } = new URL(server.url);
  // A bare TCP connection that never sends the WebSocket handshake. Without the error listener, a
  // reset from the ending server would be thrown as an uncaught error.
  const connection = dial(Number(port), '127.0.0.1').on('error', () => {});
  await once(connection, 'connect');
  await Relay.connect(server.url); // by now it has taken the first one
  await server.close();
});

type Line = { readonly heard: unknown[][]; say(...frame: unknown[]): void };
