/*
 * Plays a whole Android login without a device. The helper starts the login, catches the address
 * meant for the signer, signs the template found in it and builds the page as the signer would
 * reopen it. Completing the callback then reads that page and the same storage, where the pending
 * request was kept. Tests vary the encoding, the delay or the answer and check the outcome, the
 * remaining address and what is still stored.
 */
import { expect, test } from 'vitest';
import { fromHex, utf8 } from '../../lib/crypto/bytes.ts';
import { signEvent } from '../../lib/nostr/event.ts';
import { createMemoryStore } from '../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { androidSignerUrl, startAndroidSignerLogin } from './android-callback.ts';
import { handleRedirectCallback } from './handle-redirect-callback.ts';
import { APART, PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import { restoreSession } from './restore-session.ts';

const T = 1_700_000_000;
const ORIGIN = 'https://app.example';
/**
 * btoa takes only characters up to code 255, so the text is turned into UTF-8 bytes first.
 */
const base64 = (text: string) => btoa(String.fromCharCode(...utf8(text)));

/** The page leaves for the signer, which signs what the address asks for, and opens the page with it. */
async function signIn({
  appName = 'Quendle',
  callback = `${ORIGIN}/`,
  encode = encodeURIComponent as (text: string) => string,
} = {}) {
  const [storage, clock] = [createMemoryStore(), createFakeClock(T * 1000)];
  const left = new AbortController();
  // A started login never resolves, so the address is taken from the `leaveFor` callback. The
  // empty catch absorbs the rejection that follows when a test aborts.
  const address = await new Promise<string>((leaveFor) => {
    const needs = { appName, origin: ORIGIN, callback, storage, clock, leaveFor };
    startAndroidSignerLogin(needs, left.signal).catch(() => {});
  });
  // The template is percent-encoded, so the first question mark is the one that begins the query.
  const [, template = '', query] = /^nostrsigner:([^?]*)\?(.*)$/.exec(address) ?? [];
  const signed = signEvent(JSON.parse(decodeURIComponent(template)), fromHex(SECRET_1));
  const page = {
    location: {
      origin: ORIGIN,
      href: `${new URLSearchParams(query).get('callbackUrl')}${encode(JSON.stringify(signed))}`,
    },
    history: {
      state: null,
      // Keeps the address current as a browser would, so that tests can see what the callback left
      // of it.
      replaceState: (_state: unknown, _title: string, url?: string | URL | null) => {
        page.location.href = new URL(String(url), ORIGIN).href;
      },
    },
  };
  const complete = (seconds = 0) =>
    handleRedirectCallback({ page, storage, nowMs: T * 1000 + seconds * 1000, relays: { ...APART, clock } });
  return { page, storage, left, complete };
}

test('the request is written as Android signers read it', () => {
  const challenge = 'ab'.repeat(32);
  // The callback's trailing question mark and fragment are dropped before the answer's parameters
  // are added, since an event appended after a fragment would not be part of the query.
  expect(androidSignerUrl({ challenge, origin: ORIGIN, appName: 'Quendle', callback: `${ORIGIN}/?#x` }, T)).toBe(
    `nostrsigner:%7B%22kind%22%3A21236%2C%22content%22%3A%22%22%2C%22created_at%22%3A1700000000%2C%22tags%22%3A%5B%5B%22challenge%22%2C%22${challenge}%22%5D%2C%5B%22origin%22%2C%22https%3A%2F%2Fapp.example%22%5D%2C%5B%22app%22%2C%22Quendle%22%5D%5D%7D?type=sign_event&compressionType=none&returnType=event&callbackUrl=https%3A%2F%2Fapp.example%2F%3Fobrin_amber%3D1%26event%3D`,
  );
});

test('the answer signs the person in once, and leaves the page the rest of its address', async () => {
  const { page, storage, complete } = await signIn({ callback: `${ORIGIN}/j/?event=picnic&x=1#top` });
  // The request left the fragment out, so it is put back by hand to show that cleaning the address
  // keeps it.
  page.location.href += '#top';
  const session = { pubkey: PUBKEY_1, method: 'amber', signer: { capabilities: { canSignEvents: false } } };
  // Exactly 300 seconds is still in time; one millisecond more is refused in a later test.
  expect(await complete(300)).toMatchObject({ kind: 'session', session });
  expect(page.location.href).toBe(`${ORIGIN}/j/?event=picnic&x=1#top`);
  // The first run took the marker out of the address, so a second finds no callback.
  expect(await complete()).toEqual({ kind: 'no-callback' });
  expect(await restoreSession({ storage, host: {}, clock: createFakeClock() })).toMatchObject(session);
});

test('base64 may hold letters beyond Latin, and plus signs that nobody escaped', async () => {
  // Chosen so that the base64 has plus signs in it.
  const { page, complete } = await signIn({ appName: 'Квендл ~~>~~>~~>', encode: base64 });
  // Makes sure the sample really exercises the case: a query reads a bare plus as a space, which
  // parsing has to undo.
  expect(page.location.href.split('event=')[1]).toContain('+');
  expect(await complete()).toMatchObject({ kind: 'session', session: { pubkey: PUBKEY_1 } });
});

test('what cannot be trusted says why', async () => {
  const { complete: tooLate } = await signIn();
  expect(await tooLate(300.001)).toEqual({ kind: 'invalid', reason: 'pending-stale' });

  const refused = await signIn();
  refused.page.location.href = `${ORIGIN}/?obrin_amber=1&error=denied`;
  expect(await refused.complete()).toEqual({ kind: 'denied' });
  // A refusal also cleans the address and forgets the pending request.
  expect([refused.page.location.href, refused.storage.keys()]).toEqual([`${ORIGIN}/`, []]);

  const unasked = await signIn();
  unasked.left.abort();
  // Clearing the storage happens after the abort, asynchronously, hence the polling. The signed
  // answer is still in the address, but no request is left to match it.
  await expect.poll(() => unasked.storage.keys()).toEqual([]);
  expect(await unasked.complete()).toEqual({ kind: 'invalid', reason: 'no-pending-state' });

  // These stop at successive steps: no text, text that is neither JSON nor base64, valid base64 of
  // the number 7, and an object without the fields of an event.
  for (const [event, reason] of [
    ['', 'no-event-param'],
    ['%', 'event-malformed'],
    [base64('7'), 'event-not-object'],
    ['{}', 'event-shape-invalid'],
  ] as const) {
    const odd = await signIn({ encode: () => encodeURIComponent(event) });
    expect(await odd.complete(), event).toEqual({ kind: 'invalid', reason });
  }
});
