import { expect, test, vi } from 'vitest';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { fakeExtension, PUBKEY_1, SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import type { SessionMethod } from '../../../obrin-login/src/login-types.ts';
import { createNip07Signer } from '../../../obrin-login/src/nip07-signer.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { Account } from './account-context.ts';
import { captureAccountSigner } from './account-signer.ts';

const EVENT = { kind: 1, created_at: 5, tags: [], content: 'Hello' };
const GONE = 'Public message signer is no longer available.';
const always = () => true;

function accountOf(signer: Signer, more: Partial<Account> = {}) {
  const account = { pubkey: signer.pubkey, method: signer.method as SessionMethod, signer, ...more } as Account;
  const page: { current: Account | null } = { current: account };
  const needs = { current: () => page.current, nowMs: () => 1000 };
  return { account, page, needs };
}

test('a captured signer signs as long as its account stays, and not a moment longer', async () => {
  const nostr = fakeExtension();
  const { account, page, needs } = accountOf(await createNip07Signer({ nostr }, createFakeClock()));
  const captured = captureAccountSigner(account, needs);
  expect(await captured?.signEvent(EVENT, always)).toMatchObject({ pubkey: PUBKEY_1, content: 'Hello' });

  // The person signs out while the extension shows its question.
  const { signEvent } = nostr;
  vi.spyOn(nostr, 'signEvent').mockImplementationOnce(async (event) => {
    page.current = null;
    return signEvent(event);
  });
  await expect(captured?.signEvent(EVENT, always)).rejects.toThrow(GONE);
  page.current = { ...account };
  await expect(captured?.signEvent(EVENT, always)).rejects.toThrow(GONE);
  page.current = account;
  await expect(captured?.signEvent(EVENT, () => false)).rejects.toThrow(GONE);
  expect(nostr.signEvent).toHaveBeenCalledOnce();
});

test('what did not come through the boundary is no signature', async () => {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const stray = { ...signer, signEvent: (event: typeof EVENT) => signer.signEvent(event) };
  const { account, needs } = accountOf(stray);
  await expect(
    captureAccountSigner(account, { ...needs, allowPastedKey: true })?.signEvent(EVENT, always),
  ).rejects.toThrow('Signer did not preserve its provider-start contract.');
});

test('the request to a remote signer stops with the account', async () => {
  const sent: string[] = [];
  const socket = { send: (frame: string) => void sent.push(frame) };
  const local = createLocalSignerFromNsec(SECRET_1);
  const { account, page, needs } = accountOf({
    ...local,
    method: 'bunker',
    nip46: {
      signEventGuarded: (event, guard) =>
        guard.start(async () => {
          const { send } = guard.openSocket('wss://r.example/');
          send('first');
          page.current = null;
          send('second');
          return local.signEvent(event);
        }),
    } as Signer['nip46'],
  } as Signer);
  expect(captureAccountSigner(account, needs)).toBeNull();
  const captured = captureAccountSigner(account, { ...needs, openSocket: () => ({ ...socket }) as never });
  await expect(captured?.signEvent(EVENT, always)).rejects.toThrow(GONE);
  expect(sent).toEqual(['first']);
});

test('the account’s signer opens what was sealed for the account, and only for the caller that may ask for it', async () => {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const { account, page, needs } = accountOf(signer);
  const captured = captureAccountSigner(account, { ...needs, allowPastedKey: true, encrypts: true });
  const closed = (await captured?.encrypt(PUBKEY_1, 'Hello', always)) ?? '';
  expect(await captured?.decrypt(PUBKEY_1, closed, always)).toBe('Hello');
  const signs = captureAccountSigner(account, { ...needs, allowPastedKey: true });
  await expect(signs?.decrypt(PUBKEY_1, closed, always)).rejects.toThrow(GONE);
  page.current = null;
  await expect(captured?.decrypt(PUBKEY_1, closed, always)).rejects.toThrow(GONE);
});

test('a signer that cannot serve is not captured', () => {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const capture = (more: Partial<Account>, allowPastedKey = true) => {
    const { account, needs } = accountOf(signer, more);
    return captureAccountSigner(account, { ...needs, allowPastedKey, encrypts: true });
  };
  expect(capture({})).not.toBeNull();
  expect([capture({}, false), capture({ expiresAt: 1000 }), capture({ method: 'redirect' })]).toEqual([
    null,
    null,
    null,
  ]);
});
