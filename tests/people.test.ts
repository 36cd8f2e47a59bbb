/*
 * Tests private messages between Nostr accounts, with the other side played by plain keys that
 * write straight to a relay. Each test starts its own relays, publishes the account's lists and
 * some messages through publish, and then lets Ada sign in and read. Around this, one part is made
 * difficult: the signer sleeps, a stranger floods the inbox, a relay demands a sign-in or falls
 * silent, or pictures lie on a stranger's server. Two of the tests start Ada again with the same
 * profile folder, to see what the device has kept.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Event } from 'nostr-tools/core';
import { wrapEvent } from 'nostr-tools/nip17';
import { nsecEncode } from 'nostr-tools/nip19';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { startServer } from '../testing/local-server.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';
import { certificate } from '../testing/tls.ts';

/** The person gets private messages, which others write in an application of another maker. */

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-people-'));
});
afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));

/**
 * Nostr counts time in whole seconds, while Date.now() gives milliseconds.
 */
const now = () => Math.floor(Date.now() / 1000);

/** `as` is the key with which the client signs in, at relays that ask for it. */
const publish = (url: string, events: readonly Event[], as?: Uint8Array) =>
  new Promise<void>((resolve, reject) => {
    const socket = new WebSocket(url, { ca: certificate().cert });
    // The ids that the relay has not answered yet. The promise resolves when the last one is taken
    // off, so the list of events must not be empty.
    const waiting = new Set(events.map(({ id }) => id));
    const send = (...frame: unknown[]) => socket.send(JSON.stringify(frame));
    const sendAll = () => {
      for (const event of events) send('EVENT', event);
    };
    socket.on('error', reject);
    // With a key, nothing is sent until the relay has given its challenge, because events sent
    // before that could be refused.
    socket.on('open', () => as || sendAll());
    socket.on('message', (data) => {
      const [type, about, isTaken, reason] = JSON.parse(String(data));
      if (type === 'AUTH' && as) {
        const tags = [
          ['relay', url],
          ['challenge', about],
        ];
        send('AUTH', finalizeEvent({ kind: 22242, created_at: now(), tags, content: '' }, as));
        sendAll();
      }
      if (type === 'OK' && !isTaken) reject(new Error(reason));
      // The relay also answers the sign-in itself, whose id is not in the set, so that frame ends
      // here. With two events the first OK leaves one waiting, and the second closes the socket.
      if (!waiting.delete(about) || waiting.size > 0) return;
      socket.close();
      resolve();
    });
  });

/** The account's public lists: the relays for its messages, and the people whom it follows. */
const listsOf = (key: Uint8Array, relay: string, friends: readonly Uint8Array[]) => [
  finalizeEvent({ kind: 10050, created_at: now(), tags: [['relay', relay]], content: '' }, key),
  finalizeEvent(
    { kind: 3, created_at: now(), tags: friends.map((each) => ['p', getPublicKey(each)]), content: '' },
    key,
  ),
];

/**
 * The result is a gift wrap: the text is encrypted for the receiver, and the outer event is signed
 * with a one-time key, so it does not name the writer.
 */
const write = (from: Uint8Array, to: Uint8Array, text: string) =>
  wrapEvent(from, { publicKey: getPublicKey(to) }, text) as Event;

test('messages that come while the signer sleeps show when it wakes, and it is asked for each of them once', async () => {
  const relay = await startPublicRelay();
  onTestFinished(() => relay.close());
  const key = generateSecretKey();
  const friends = [generateSecretKey(), generateSecretKey(), generateSecretKey()];
  await publish(relay.url, listsOf(key, relay.url, friends));
  let isAsleep = true;
  const signer = await new RemoteSigner({
    relays: [relay.url],
    personKey: Buffer.from(key).toString('hex'),
    // Null leaves the request without an answer, and undefined lets the signer act as usual. Only
    // decryption is held back, so signing in works while it sleeps.
    play: ({ method }) => (isAsleep && method === 'nip44_decrypt' ? null : undefined),
  }).start();
  onTestFinished(() => signer.close());

  const start = () => startPerson({ relay: relay.url, profile: join(folder, 'sleeping') });
  let ada = await start();
  for (const name of ['Sign in', 'Connect a Nostr signer']) await ada.clicks(name);
  await ada.sees('Waiting for signer approval...');
  await signer.scan(await ada.evaluate<string>(`document.getElementById('obrin-login-nc-uri').value`));
  await ada.sees('Signed in.');
  await ada.clicks('People');
  await publish(
    relay.url,
    friends.map((friend, index) => write(friend, key, `Are you there? ${index}`)),
  );
  await ada.sees('Your signer does not answer.');
  expect(await ada.screen()).not.toContain('Are you there?');

  isAsleep = false;
  await ada.clicks('Try again');
  for (const index of [0, 1, 2]) await ada.sees(`Are you there? ${index}`);
  const decryptions = () => signer.asked.filter((method) => method === 'nip44_decrypt').length;
  // Taken once all three messages are on the screen, so whatever is added from here on is either
  // the new message or a needless repetition.
  const before = decryptions();
  // Hides the page and shows it again, with half a second for each state. A page that asked the
  // signer anew on return would raise the count.
  await ada.evaluate(`(async () => {
    for (const state of ['hidden', 'visible']) {
      Object.defineProperty(document, 'visibilityState', { value: state, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
      await new Promise((resolve) => setTimeout(resolve, 500));
    }
  })()`);
  await ada.close();

  ada = await start();
  await ada.clicks('People');
  for (const index of [0, 1, 2]) await ada.sees(`Are you there? ${index}`);
  await publish(relay.url, [write(friends[0] as Uint8Array, key, 'Good')]);
  await ada.sees('Good');
  // A private message has two encrypted layers, the wrap and the seal inside it, so the one new
  // message costs two decryptions. Asking again for the three old ones would add six.
  expect(decryptions() - before).toBe(2);
  await ada.close();
});

test('a stranger who sends hundreds of messages hides none of a friend, before and after a restart', async () => {
  const relay = await startPublicRelay();
  onTestFinished(() => relay.close());
  const [key, friend, stranger] = [generateSecretKey(), generateSecretKey(), generateSecretKey()] as const;
  await publish(relay.url, listsOf(key, relay.url, [friend]));
  const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);
  await publish(
    relay.url,
    numbers(20).map((index) => write(friend, key, `friend ${index}`)),
  );
  // Encrypted from the stranger to themselves. Ada's key cannot open it, whatever address the
  // event around it bears.
  const { content } = write(stranger, stranger, 'for nobody else');
  // These 300 are addressed to Ada and each signed with a fresh key, so they look like ordinary
  // wraps from unknown writers until decryption fails. They carry the present time, whereas
  // wrapEvent sets its dates back at random by up to two days, so they count as newer than the
  // friend's messages.
  const empty = numbers(300).map(() =>
    finalizeEvent({ kind: 1059, created_at: now(), tags: [['p', getPublicKey(key)]], content }, generateSecretKey()),
  );
  await publish(relay.url, [...empty, ...numbers(128).map((index) => write(stranger, key, `stranger ${index}`))]);

  const start = () => startPerson({ relay: relay.url, profile: join(folder, 'flooded') });
  let ada = await start();
  await ada.signsIn(nsecEncode(key));
  await ada.clicks('People');
  const unread = () =>
    ada.evaluate<string[]>(`[...document.querySelectorAll('#peopleRows .badge')].map((each) => each.textContent)`);
  // Presses the button of the inbox line if there is one, then reads the badges. A failed
  // evaluation gives an empty list, so the poll goes on.
  const refresh = () =>
    ada.evaluate(`document.querySelector('#peopleInboxLine button')?.click()`).then(unread, () => []);
  // All 20 messages of the friend have to count, while of the stranger's 128 no more than 64 do.
  // The order of the rows is left open.
  const all = ['20', '64'];
  await expect.poll(refresh, { interval: 1_000 }).toEqual(expect.arrayContaining(all));
  await ada.close();
  ada = await start();
  await ada.clicks('People');
  // Read without pressing anything, so the restarted program has to reach the same counts by
  // itself.
  await expect.poll(unread).toEqual(expect.arrayContaining(all));
  await ada.close();
});

test.each([true, 'private-messages'] as const)(
  'an inbox relay that wants to know who reads there hears it from the signer (%s)',
  async (auth) => {
    const [relay, inbox] = await Promise.all([startPublicRelay(), startPublicRelay({ auth })]);
    onTestFinished(async () => {
      await Promise.all([relay.close(), inbox.close()]);
    });
    const [key, friend] = [generateSecretKey(), generateSecretKey()] as const;
    // The account's lists lie on the first relay and name the second as inbox. Ada is started with
    // the first alone and has to find the other through the list.
    await publish(relay.url, listsOf(key, inbox.url, [friend]));
    // The key is given only where the relay also challenges those who write. For the other kind
    // publish would wait for a challenge that does not come with writing.
    await publish(inbox.url, [write(friend, key, 'Hello')], auth === true ? friend : undefined);
    const ada = await startPerson({ relay: relay.url });
    await ada.signsIn(nsecEncode(key));
    await ada.clicks('People');
    await ada.sees('Hello');
    await ada.close();
  },
);

test('relays that say nothing are no reason to set up another inbox, and messages arrive once they speak', async () => {
  let isSilent = false;
  const relay = await startPublicRelay({
    // While silent, the relay still confirms what it is sent, but passes on nothing else, so
    // questions about lists and messages stay open.
    answer: ([type], send) => {
      if (!isSilent || type === 'OK') send();
    },
  });
  onTestFinished(() => relay.close());
  const [key, friend] = [generateSecretKey(), generateSecretKey()] as const;
  // Everything is stored before the silence begins, so what Ada misses is on the relay all along.
  await publish(relay.url, [...listsOf(key, relay.url, [friend]), write(friend, key, 'Hello')]);
  isSilent = true;
  const ada = await startPerson({ relay: relay.url });
  await ada.signsIn(nsecEncode(key));
  await ada.clicks('People');
  await ada.sees('Your Nostr inbox could not be checked.');
  await ada.clicks('Settings');
  await ada.clicks('Account');
  await ada.clicks('Inbox relays…');
  await ada.sees('Your inbox relay list could not be checked.');
  const field = () => ada.evaluate<string>(`document.getElementById('dmRelayList').value`);
  // An unknown list must look empty together with the notice above, and not be filled with a
  // suggestion that could replace the real one.
  expect(await field()).toBe('');
  isSilent = false;
  // The dialog stays open, and the field has to fill in once the relay speaks, without any click.
  await expect.poll(field).toBe(relay.url);
  await ada.clicks('Close');
  await ada.clicks('People');
  await ada.sees('Hello');
  await ada.close();
});

test('a stranger’s server hears nothing from this device before the person answers them, and a blocked stranger is gone', async () => {
  const relay = await startPublicRelay();
  const asked = new Set<string>();
  // Notes each path that is asked for. The 404 does no harm, since the request alone would tell
  // the server about the reader.
  const server = await startServer(0, certificate(), ({ url = '' }, answer) => {
    asked.add(url);
    answer.writeHead(404).end();
  });
  onTestFinished(async () => {
    await Promise.all([relay.close(), server.close()]);
  });
  const [key, friend, stranger] = [generateSecretKey(), generateSecretKey(), generateSecretKey()] as const;
  const profile = (of: Uint8Array, name: string) => {
    const content = JSON.stringify({ name, picture: `https://${server.host}/${name}.png` });
    return finalizeEvent({ kind: 0, created_at: now(), tags: [], content }, of);
  };
  // Ada follows Ben but not Eve, which makes Eve's message a request. Evelyn has a profile and no
  // message, and can therefore be found only by searching.
  await publish(relay.url, [
    ...listsOf(key, relay.url, [friend]),
    ...listsOf(stranger, relay.url, []),
    profile(friend, 'Ben'),
    profile(stranger, 'Eve'),
    profile(generateSecretKey(), 'Evelyn'),
    write(friend, key, 'Hello'),
    write(stranger, key, 'Buy this'),
  ]);
  const ada = await startPerson({ relay: relay.url });
  onTestFinished(() => ada.close());
  await ada.signsIn(nsecEncode(key));
  await ada.clicks('People');
  // Ben's picture shows that pictures are fetched at all, which gives the absence of Eve's its
  // meaning.
  await expect.poll(() => [...asked]).toEqual(['/Ben.png']);
  await ada.fills('Find a person', 'eve');
  await ada.clicks('Search Nostr for “eve”');
  // Evelyn's name shows that results have arrived, so pictures in them would have had their chance
  // to load.
  await ada.sees('Evelyn');
  await ada.fills('Find a person', ' ');
  await ada.clicks('Message request');
  await ada.sees('Buy this');
  // Neither the search results nor the opened request may have asked for a picture.
  expect([...asked]).toEqual(['/Ben.png']);

  await ada.types('No, thank you');
  await ada.presses('Enter');
  await ada.sees('Sent to their inbox relay');
  // The answer is the turning point: from then on the stranger's picture may be fetched.
  await expect.poll(() => [...asked]).toContain('/Eve.png');
  await ada.clicks('More for Eve');
  await ada.clicks('Block Eve');
  await ada.sees('Eve is blocked on this device.');
  expect(await ada.screen()).not.toContain('Buy this');
  for (const name of ['Settings', 'Privacy', 'Blocked people', 'Unblock']) await ada.clicks(name);
  await ada.sees('You have blocked nobody.');
  await ada.clicks('People');
  // Blocking hid the conversation without deleting it, so after the unblocking it stands in the
  // list again with Ada's own answer as its last line.
  await ada.sees('You: No, thank you');
});
