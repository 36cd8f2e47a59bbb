/*
 * Plays a redirect sign-in from both ends: `login` leaves a fake window, a test key signs the
 * proof that the address asks for, and `handleRedirectCallback` reads the answer from the page's
 * address. `leave` does the first half and returns `complete` for the second. Both share one
 * storage and one fake clock, so the sign-in that was stored on leaving is the one found on
 * return. The tests vary the answer, the time and the needs, then look at the outcome and at what
 * stays stored.
 */
import { expect, test, vi } from 'vitest';
import { fromHex } from '../../lib/crypto/bytes.ts';
import { signEvent } from '../../lib/nostr/event.ts';
import { createMemoryStore } from '../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { handleRedirectCallback } from './handle-redirect-callback.ts';
import { inspectStoredLogin } from './inspect-stored-login.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { login } from './login.ts';
import { APART, PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import { OBRIN_LOGIN_KEYS } from './login-storage.ts';

const ORIGIN = APART.origin;
const LINK = `bunker://${'ab'.repeat(32)}?relay=wss%3A%2F%2Fr.example&secret=s`;

/** The page leaves for the signer web application, which signs what the address asks for and sends the person back. */
async function leave({ extra = {} as Record<string, string>, tags = [] as string[][], connects = true } = {}) {
  const [storage, clock] = [createMemoryStore(), createFakeClock()];
  // A real EventTarget, so that a test can send `pageshow` to it; `assign` only notes the address.
  const host = Object.assign(new EventTarget(), { location: { assign: vi.fn<(address: string) => void>() } });
  const leaving = login({
    ...APART,
    storage,
    clock,
    appName: 'Quendle',
    mode: 'redirect',
    host: { window: host as never },
    dialog: () => Promise.reject(new Error('nobody asks')),
  });
  // The address is assigned only after the pending sign-in was stored, which takes a few turns.
  await expect.poll(() => host.location.assign.mock.calls).toHaveLength(1);
  const asked = new URL(host.location.assign.mock.calls[0]?.[0] ?? '').searchParams;
  const t = Number(asked.get('t'));
  const proof = signEvent(
    {
      kind: 21236,
      created_at: t,
      tags: [['challenge', asked.get('challenge') ?? ''], ['origin', asked.get('origin') ?? ''], ...tags],
      content: '',
    },
    fromHex(SECRET_1),
  );
  // The proof is already signed here. `extra` therefore changes only the address, while `tags`
  // went into the event: a picture has to be in both, or the event id does not fit. The signature
  // is in capitals to show that case does not matter.
  const answer = {
    pubkey: proof.pubkey,
    signature: proof.sig.toUpperCase(),
    eventId: proof.id,
    t: String(t),
    ...extra,
  };
  const page = {
    location: { origin: ORIGIN, href: `${asked.get('callback')}?room=1&${new URLSearchParams(answer)}#top` },
    history: {
      state: null,
      // Writes the new address back, so that a second `complete` sees the page as the first one
      // left it.
      replaceState: (_state: unknown, _title: string, url?: string | URL | null) => {
        page.location.href = new URL(String(url), ORIGIN).href;
      },
    },
  };
  const connect = vi.fn(async (bunkerUri: string, { clientSecretKey }: { clientSecretKey: Uint8Array }) => {
    if (!connects) throw new Error('nip46-connect-timeout');
    const connection = { bunkerUri, clientSecretKey: clientSecretKey.slice() };
    return { ...createLocalSignerFromNsec(SECRET_1), method: 'bunker' as const, connection };
  });
  // `needs` comes last, so a test can replace any of the others, such as `nowMs`.
  const complete = (needs = {}) =>
    handleRedirectCallback({ page, storage, nowMs: clock.nowMs(), relays: { ...APART, clock }, connect, ...needs });
  return { storage, clock, host, leaving, page, complete };
}

test('the signer sends the person back signed in, once, and its answer leaves the address', async () => {
  const { storage, page, complete } = await leave({
    extra: { bunker: LINK, display_name: 'Ada', avatar_url: 'https://a.example/1.png' },
    tags: [['avatar_url', 'https://a.example/1.png']],
  });
  const keepIn = createMemoryStore();
  const outcome = await complete({ waitForBunker: true, keepIn });
  const signer = { capabilities: { canSignEvents: true } };
  expect(outcome).toMatchObject({ kind: 'session', session: { pubkey: PUBKEY_1, displayName: 'Ada', signer } });
  // The page's own `room=1` and the fragment stay; only the names of the answer are taken out.
  expect(page.location.href).toBe(`${ORIGIN}/?room=1#top`);
  const kept = keepIn.keys().map((key) => [key, keepIn.get(key)] as const);
  const counts = inspectStoredLogin(kept, { kind: 'browser', origin: ORIGIN, appName: 'Quendle', account: PUBKEY_1 });
  // The session went to `keepIn`, and nothing of the pending sign-in is left in `storage`.
  expect([counts.sessions, storage.keys()]).toEqual([1, []]);
  expect(await complete()).toEqual({ kind: 'no-callback' });
});

test('a signer that cannot be reached leaves what brings it back at the next start', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { storage, complete } = await leave({ extra: { bunker: LINK }, connects: false });
  const session = { method: 'bunker', signer: { capabilities: { canSignEvents: false } } };
  // The person is signed in all the same, with a signer that cannot sign events yet; the stored
  // link is what a later start can connect with.
  expect(await complete({ waitForBunker: true })).toMatchObject({ kind: 'session', session });
  expect(storage.get(OBRIN_LOGIN_KEYS.bunkerUri)).toBe(LINK);
});

test('an answer that does not fit signs nobody in', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Each row spoils one thing in a good answer. The last hash has a fit form, so it joins the tags
  // of the rebuilt event, whose id then differs from the one that was signed without it.
  for (const [extra, reason] of [
    [{ t: '' }, 't-required'],
    [{ pubkey: 'ab' }, 'pubkey-malformed'],
    [{ signature: 'cd'.repeat(64) }, 'invalid-signature'],
    [{ avatar_hash: 'ab'.repeat(32) }, 'invalid-event-id'],
  ] as const) {
    const { storage, complete } = await leave({ extra });
    expect(await complete()).toEqual({ kind: 'invalid', reason });
    // A refused answer uses up the pending sign-in too.
    expect(storage.keys()).toEqual([]);
  }
  const late = await leave();
  // One millisecond more than five minutes after leaving.
  expect(await late.complete({ nowMs: late.clock.nowMs() + 300_001 })).toEqual({
    kind: 'invalid',
    reason: 'pending-stale',
  });
  const refused = await leave({ extra: { error: 'denied' } });
  expect(await refused.complete()).toEqual({ kind: 'denied' });

  // the sign-in of before stays as it is
  const unfit = await leave();
  const check = () => {
    throw new Error('cannot sign');
  };
  // What `check` throws reaches the caller as it is, not as an `invalid` outcome.
  await expect(unfit.complete({ check })).rejects.toThrow('cannot sign');
  expect(unfit.storage.keys()).toEqual([]);
});

test('a person who goes back to the page without an answer has given up', async () => {
  const { storage, host, leaving } = await leave();
  // `persisted` marks a page that the browser brought back alive, with the promise of `login`
  // still waiting.
  host.dispatchEvent(Object.assign(new Event('pageshow'), { persisted: true }));
  expect(await leaving).toBeNull();
  expect(storage.keys()).toEqual([]);
});
