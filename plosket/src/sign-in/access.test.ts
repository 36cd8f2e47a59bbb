/*
 * Exercises restoring a sign-in 40 days after it was made, and signing with a signer that is
 * reached later. The restore tests store a session through `startAgain` and look at what `restore`
 * gives back or throws. The last test hands a restored session to `createOwnPerson` and scripts
 * what `reach` answers, one call at a time.
 */
import { expect, test, vi } from 'vitest';
import { createLife } from '../../../lib/flow/life.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { APART, fakeExtension, PUBKEY_1, SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import { createLoginAuthEvent } from '../../../obrin-login/src/login-proof.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { persistSession } from '../../../obrin-login/src/stored-session.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createSignerAccess } from './access.ts';
import { createOwnPerson } from './own-person.ts';

const { origin } = APART;
const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * The proof is dated by a fresh fake clock, so it is 40 days old for the access that `startAgain`
 * creates.
 */
async function createSession(secret = SECRET_1, appName = 'Plosket'): Promise<SignerSession> {
  const signer = createLocalSignerFromNsec(secret);
  const authEvent = await createLoginAuthEvent(signer, { appName, origin, clock: createFakeClock() });
  return { pubkey: signer.pubkey, method: 'nsec', signer, authEvent };
}

type Start = { readonly hasBoards?: boolean; readonly search?: string; readonly nostr?: unknown };

/** The next start of a page on which a person has signed in, 40 days later. */
async function startAgain(kept: Partial<SignerSession>, { hasBoards = false, search = '', nostr }: Start = {}) {
  const storage = createMemoryStore();
  await persistSession({ ...(await createSession()), ...kept }, storage);
  const location = { origin, pathname: '/', search, href: `${origin}/${search}` };
  const access = createSignerAccess({
    window: { location, history: { replaceState: vi.fn() }, nostr } as unknown as Window,
    storage,
    relayUrls: APART.relayUrls,
    signerApp: undefined,
    hasBoards: async () => hasBoards,
    clock: createFakeClock(createFakeClock().nowMs() + 40 * DAY_MS),
    random: APART.random,
    openSocket: APART.openSocket,
  });
  // The promise goes back inside an object and not awaited. Returned bare, it would be adopted by
  // this async function, and a rejection would leave the test without `storage`.
  return { storage, restored: access.restore() };
}

// `hasBoards` is false here, so `restore` can only give this session back by way of the `redirect`
// method, which stands for a remote signer that is not reached yet.
test('a signer on another device is not waited for: the sign-in holds without it', async () => {
  const { restored } = await startAgain({ method: 'bunker' });
  expect(await restored).toMatchObject({ pubkey: PUBKEY_1, signer: { capabilities: { canSignEvents: false } } });
});

test('a signer that cannot encrypt opens boards that are here, and nothing else', async () => {
  const nostr = fakeExtension();
  const { restored } = await startAgain({ method: 'nip07' }, { hasBoards: true, nostr });
  expect(await restored).toMatchObject({ pubkey: PUBKEY_1 });
  // With no boards here, `restore` first forgets the sign-in and then throws, which is why the
  // storage ends up empty.
  const without = await startAgain({ method: 'nip07' }, { nostr });
  await expect(without.restored).rejects.toThrow('This signer can’t encrypt for boards.');
  expect(without.storage.keys()).toEqual([]);
});

test('a person who is no longer signed in reads why', async () => {
  const now = createFakeClock().nowMs();
  // Expires after one day, and the restoring clock is 40 days on, so it has been over for 39 days.
  const expired = await startAgain({ method: 'bunker', expiresAt: now + DAY_MS });
  await expect(expired.restored).rejects.toThrow('Your sign-in has expired.');
  const declined = await startAgain({}, { search: '?obrin_amber=1&error=denied' });
  await expect(declined.restored).rejects.toThrow('Your signer declined.');
  // a proof for another application is none for boards
  const { authEvent } = await createSession(SECRET_1, 'Other');
  // Even with boards here, a proof made under another application's name yields no person, so
  // `hasBoards` is never asked.
  const foreign = await startAgain({ method: 'bunker', authEvent }, { hasBoards: true });
  await expect(foreign.restored).rejects.toThrow('This signer can’t sign for boards.');
});

test('a signer that was away signs as soon as it answers, and only for the same person', async () => {
  const { restored } = await startAgain({ method: 'bunker' });
  const away = (await restored) as SignerSession;
  const reach = vi.fn<() => Promise<SignerSession | null>>(async () => null);
  const own = createOwnPerson(createLife(), away, { reach });
  const event = { kind: 5, created_at: 1, tags: [], content: '' };
  const sign = () => own.person.signer.signEvent(event);
  await expect(sign()).rejects.toThrow('matching signer');
  // A changed secret gives another pubkey. Such a signer is closed and refused with the same
  // message as no answer.
  reach.mockResolvedValueOnce(await createSession(SECRET_1.replace('1', '2')));
  await expect(sign()).rejects.toThrow('matching signer');
  reach.mockResolvedValueOnce(await createSession());
  // Not awaited yet, so that encrypting and signing look for the signer at the same time and have
  // to share one `reach`. The count of three below is two failures plus this one.
  const sealed = own.person.signer.nip44.encrypt(PUBKEY_1, 'words');
  expect((await sign()).pubkey).toBe(PUBKEY_1);
  expect(await own.person.signer.nip44.decrypt(PUBKEY_1, await sealed)).toBe('words');
  expect(reach).toHaveBeenCalledTimes(3);
});
