/*
 * Runs `login` from end to end with a memory store, a fake clock and a dialog that goes straight
 * to one way of signing in. Where a session should outlive the page, the same store, clock and
 * host then go to `restoreSession`, as after a reload. What remains in the store shows whether a
 * failure ended the saved sign-in or left it for another try.
 */
import { expect, test, vi } from 'vitest';
import type { UnsignedEvent } from '../../lib/nostr/event.ts';
import { createMemoryStore } from '../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { login } from './login.ts';
import { APART, fakeExtension, NSEC_1, PUBKEY_1, PUBKEY_2, SECRET_1 } from './login-fixture.ts';
import { OBRIN_LOGIN_KEYS } from './login-storage.ts';
import type { LoginDialog } from './login-types.ts';
import { OtherKeyError } from './other-key-error.ts';
import { restoreSession } from './restore-session.ts';

/**
 * The sign-in has already begun when this returns, and `session` is its unsettled promise. Taking
 * `session` out of the result leaves just what `restoreSession` is given.
 */
const open = (dialog: LoginDialog, host: { nostr?: unknown } = {}) => {
  const needs = { storage: createMemoryStore(), clock: createFakeClock(), host };
  return { ...needs, session: login({ ...APART, ...needs, appName: 'Quendle', dialog }) };
};
const never = new AbortController().signal;

test('a pasted key signs in and leaves nothing behind', async () => {
  const { session, storage } = open((ways) => ways.withPastedKey(NSEC_1, ''));
  expect(await session).toMatchObject({ pubkey: PUBKEY_1, method: 'nsec', authEvent: { kind: 21236 } });
  expect(storage.keys()).toEqual([]);
});

test('a page that knows no signer web application is not left for one', async () => {
  const assign = vi.fn();
  // The window must be there, or `login` would fail earlier for want of a browser and never reach
  // the check for the signer application.
  const host = { window: { location: { assign }, addEventListener() {}, removeEventListener() {} } };
  const needs = { storage: createMemoryStore(), clock: createFakeClock(), host, dialog: async () => null };
  const leaving = login({ ...APART, ...needs, appName: 'Quendle', mode: 'redirect', signerApp: undefined });
  await expect(leaving).rejects.toThrow('no signer web application');
  expect(assign).not.toHaveBeenCalled();
});

test('a sign-in by extension lasts until the extension speaks for another account', async () => {
  const host = { nostr: fakeExtension() };
  const { session, ...needs } = open((ways) => ways.withExtension(never), host);
  const { pubkey, authEvent } = (await session) ?? {};
  const again = { pubkey, method: 'nip07', authEvent };
  expect(await restoreSession(needs)).toMatchObject(again);

  // Switched off, and only just waking up: neither says that the person wants to be signed out.
  expect(await restoreSession({ ...needs, host: {} })).toBeNull();
  // Fails for one call only, so the next restore succeeds and proves that the record was kept.
  vi.spyOn(host.nostr, 'getPublicKey').mockRejectedValueOnce(new Error('Receiving end does not exist.'));
  expect(await restoreSession(needs)).toBeNull();
  expect(await restoreSession(needs)).toMatchObject(again);

  const somebodyElse = { nostr: fakeExtension(SECRET_1.replace('1', '2')) };
  await expect(restoreSession({ ...needs, host: somebodyElse })).rejects.toThrow(OtherKeyError);
  expect(needs.storage.keys()).toEqual([]);
});

test('a person who signs in in another window meanwhile keeps that sign-in', async () => {
  const nostr = fakeExtension();
  const { session, ...needs } = open((ways) => ways.withExtension(never), { nostr });
  await session;
  // The other window writes while the extension is still being asked, after the restore has begun.
  // The old proof must survive, because the record is no longer the one that this restore set out
  // to check.
  vi.spyOn(nostr, 'getPublicKey').mockImplementationOnce(async () => {
    needs.storage.set(OBRIN_LOGIN_KEYS.pubkey, PUBKEY_2);
    return PUBKEY_2;
  });
  await expect(restoreSession(needs)).rejects.toThrow(OtherKeyError);
  expect(needs.storage.get(OBRIN_LOGIN_KEYS.authEvent)).not.toBeNull();
});

test('a login proof that an extension writes in capitals brings the sign-in back as well', async () => {
  const extension = fakeExtension();
  const signEvent = async (event: UnsignedEvent) => {
    // Hex in capitals still passes the proof check, which hands the event back as it came. The
    // restore therefore has to cope with the capitals too.
    const { id, sig, ...signed } = await extension.signEvent(event);
    return { ...signed, id: id.toUpperCase(), sig: sig.toUpperCase() };
  };
  const { session, ...needs } = open((ways) => ways.withExtension(never), { nostr: { ...extension, signEvent } });
  const { authEvent } = (await session) ?? {};
  expect(await restoreSession(needs)).toMatchObject({ pubkey: PUBKEY_1, authEvent });
});

test('an extension that never answers is given up after two minutes', async () => {
  const nostr = { ...fakeExtension(), signEvent: () => new Promise(() => {}) };
  const { session, clock } = open((ways) => ways.withExtension(never), { nostr });
  // The expectation is attached before the clock moves, so that the rejection does not go
  // unhandled. The 120s come from the default wait of 120,000 ms.
  const failure = expect(session).rejects.toThrow(
    'nip07-sign-event-timeout: browser extension did not return a signed login event within 120s',
  );
  await clock.pass(120_000);
  await failure;
});
