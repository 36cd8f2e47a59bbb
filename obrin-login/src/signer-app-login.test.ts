/*
 * Drives a whole sign-in through the signer web application with scripted sockets, a fake clock
 * and a memory store. `open` starts the login and hands back its parts while it still waits.
 * `answer` then plays the signer, building its reply from the link that the login has shown. Tests
 * that pass the same store and clock to a second `open` act out a page that is loaded again.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { fromHex } from '../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../lib/flow/clock.ts';
import { createMemoryStore } from '../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { scriptedSockets } from '../../testing/scripted-socket.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import { storePendingRelayAuth } from './pending-logins.ts';
import { type Answer, answerRequest } from './signer-app-fixture.ts';
import { loginWithSignerApp } from './signer-app-login.ts';

const ORIGIN = 'https://app.example';
const BUNKER = 'bunker://key?relay=wss%3A%2F%2Fr.example';

afterEach(() => vi.restoreAllMocks());

function open(storage = createMemoryStore(), clock = createFakeClock(), bunkerSecret = SECRET_1) {
  const { opened, openSocket } = scriptedSockets();
  const left = new AbortController();
  // Filled in place by `showRequest`, so tests that took this object out early still see the link
  // once it is there.
  const request = { link: '', expiresAt: 0 };
  const close = vi.fn();
  const session = loginWithSignerApp(
    { signal: left.signal, showRequest: (shown) => Object.assign(request, shown), connecting() {} },
    {
      appName: 'Quendle',
      origin: ORIGIN,
      callback: `${ORIGIN}/`,
      signerApp: 'https://signer.example',
      relayUrls: ['wss://r.example', 'wss://s.example'],
      storage,
      clock,
      page: null,
      relays: { clock, openSocket, random: () => 0.5 },
      // The secret decides whose signer is reached: any other than SECRET_1 stands for a different
      // person than the one who approves.
      connect: async () => ({ ...createLocalSignerFromNsec(bunkerSecret), method: 'bunker', close }),
    },
  );
  // Keeps a login that fails before its test looks at it from counting as an unhandled rejection.
  // The returned promise still rejects.
  session.catch(() => {});
  /** On the second of the two relays. */
  const answer = async (changes: Partial<Answer> = {}) => {
    // The link is shown before any socket opens, so once both are there it can be read below.
    await expect.poll(() => opened.length).toBe(2);
    opened[1]?.open();
    const secretKey = fromHex(SECRET_1);
    const event = answerRequest(request.link, { secretKey, now: nowSeconds(clock), ...changes });
    // A relay's event must name the subscription it belongs to, here the id in the first message
    // that the login sent.
    opened[1]?.say('EVENT', opened[1].sent[0]?.[1], event);
  };
  return { session, storage, clock, left, request, answer, close };
}

test('a request goes on after the page was loaded again, until its person leaves it', async () => {
  const storage = createMemoryStore();
  // 60 seconds after the request below was issued, so it still counts.
  const clock = createFakeClock(1_700_000_060_000);
  await storePendingRelayAuth(storage, {
    challenge: 'ab'.repeat(32),
    origin: ORIGIN,
    appName: 'Quendle',
    relayUrl: 'wss://r.example',
    relayUrls: ['wss://r.example', 'wss://s.example'],
    sessionSkHex: SECRET_1.replace('1', '3'),
    issuedAt: 1_700_000_000,
  });
  const { request, left, session } = open(storage, clock);
  // Link and end come from the stored request, not from the clock: 1,700,000,000 + 300 seconds.
  // The session key in the link belongs to the stored secret, so an answer to the earlier link
  // still reaches this page.
  await expect
    .poll(() => request)
    .toEqual({
      link: `https://signer.example/?auth=1&challenge=${'ab'.repeat(32)}&origin=https%3A%2F%2Fapp.example&name=Quendle&callback=https%3A%2F%2Fapp.example%2F&t=1700000000&relay=wss%3A%2F%2Fr.example&relay=wss%3A%2F%2Fs.example&sessionPubkey=f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f9`,
      expiresAt: 1_700_000_300,
    });

  left.abort();
  await expect(session).rejects.toMatchObject({ code: 'aborted' });
  expect(storage.keys()).toEqual([]);
  // With the store empty a new request is made at 1,700,000,060, which therefore ends at
  // 1,700,000,360.
  const next = open(storage, clock);
  await expect.poll(() => next.request.expiresAt).toBe(1_700_000_360);
  expect(next.request.link).not.toBe(request.link);
});

test('an approval signs in, and brings the signer that signs from then on', async () => {
  const { session, storage, answer } = open();
  await answer({ payload: { bunkerUri: BUNKER, displayName: 'Ann' } });
  const signed = await session;
  expect(signed).toMatchObject({ pubkey: PUBKEY_1, method: 'bunker', displayName: 'Ann' });
  expect(signed.signer.capabilities.canSignEvents).toBe(true);
  expect(storage.get('obrin:login.pendingRelayAuth')).toBeNull();
});

test('without a signer of the same person the session only says who they are', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const approvedOnly = { pubkey: PUBKEY_1, method: 'redirect', signer: { capabilities: { canSignEvents: false } } };
  const bare = open();
  await bare.answer();
  expect(await bare.session).toMatchObject(approvedOnly);

  // The proof is still signed with SECRET_1, but the signer behind the link holds another key. It
  // must be closed and not used.
  const other = open(undefined, undefined, SECRET_1.replace('1', '2'));
  await other.answer({ payload: { bunkerUri: BUNKER } });
  expect(await other.session).toMatchObject(approvedOnly);
  expect(other.close).toHaveBeenCalledOnce();
  // Counted over both logins above.
  expect(warn).toHaveBeenCalledTimes(2);
});

test('a refusal ends the request for good', async () => {
  const { session, storage, answer } = open();
  // A refusal is one of the failures that clear the stored request, so a reload does not bring it
  // up again.
  await answer({ status: 'rejected' });
  await expect(session).rejects.toMatchObject({ code: 'denied' });
  expect(storage.keys()).toEqual([]);
});
