/*
 * Tests the signing of home box requests through the vault of a fixture window, with a settable
 * clock and a recorded ask callback. The vault must be confirmed by overview before anything is
 * signed, so the tests call that first. They cover the dates given to repeated requests, how long
 * a reply counts, how consent is refused and withdrawn, and which methods and paths are signed.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { device } from '../formats/formats-fixture.ts';
import type { BoxRequest } from './sign-box-request.ts';
import { createPersonAsked, createVaults, T } from './vault-fixture.ts';

const refused = (refusal: string) => ({ ok: false, refusal });
const NODE = 'ea4a6c63e29c520abef5507b132ec5f9954776aebebe7b92421eea691446d22c';
/**
 * Digest of an empty body, which GET and DELETE requests must carry.
 */
const payload = toHex(sha256(''));
const request: BoxRequest = { v: 1, box: NODE, method: 'GET', path: '/qmls/v1/capabilities', payload };

async function setUp() {
  const vaults = await createVaults();
  const window = vaults.openWindow();
  const { asked, ask } = createPersonAsked();
  /** The event that was signed, or why there is none. */
  async function sign(given = request): Promise<NostrEvent | string> {
    const signed = await window.vault.signBoxRequestV1(window.context(), given, ask);
    // The header is the word Nostr, a space and the event as JSON in base64. A refusal comes back
    // as plain text, so one call can be compared with either.
    return signed.ok ? JSON.parse(atob(signed.value.authorization.replace('Nostr ', ''))) : signed.refusal;
  }
  return { ...vaults, ...window, asked, ask, sign };
}

test('each authorisation is another one, and the person is asked once', async () => {
  const { vault, context, asked, sign, world } = await setUp();
  expect(await sign()).toBe('witness-pending');
  await vault.overview(context());
  const events = [await sign(), await sign(), await sign()] as NostrEvent[];
  // The id is a hash over the event's key, date, kind, tags and content, so this value notices a
  // change in any of them.
  expect(events[0]?.id).toBe('cc74c84c7b3f620aabbba8b878f074148d05962cfc82f0cbe35a4cdc95d19a8a');
  expect(events.map((event) => event.created_at)).toEqual([T, T + 1, T + 2]);
  expect(events.every((event) => event.pubkey === device && verifyEventUncached(event))).toBe(true);
  expect(asked).toMatchObject([{ homeBox: NODE, method: 'signBoxRequestV1/1' }]);

  // Three dates are used up, T to T + 2. These 28 rounds take T + 3 to T + 30, the furthest that a
  // date may run ahead, and the next call finds none left.
  for (let more = 3; more <= 30; more++) expect(await sign()).toMatchObject({ created_at: T + more });
  expect(await sign()).toBe('busy');
  world.now = T + 1;
  // One second later the limit moves to T + 31, which frees exactly one date.
  expect(await sign()).toMatchObject({ created_at: T + 31 });
  // The clock goes back behind a time already seen, which is refused whatever dates are left.
  world.now = T;
  expect(await sign()).toBe('busy');
});

test('a reply counts for its own request, for two minutes', async () => {
  const { vault, context, ask, world } = await setUp();
  await vault.overview(context());
  const signed = await vault.signBoxRequestV1(context(), request, ask);
  if (!signed.ok) throw new Error(signed.refusal);
  // The event is dated T and counts for 120 seconds with the last one included, so T + 121 is the
  // first second too late.
  world.now = T + 120;
  expect(vault.acceptBoxReply(request, signed.value)).toEqual(signed);
  expect(vault.acceptBoxReply({ ...request, box: device }, signed.value)).toEqual(refused('replay'));
  world.now = T + 121;
  expect(vault.acceptBoxReply(request, signed.value)).toEqual(refused('expired'));
});

test('a person can refuse a request, and take a permission back', async () => {
  const { vault, context, sign, asked } = await setUp();
  await vault.overview(context());
  const no = createPersonAsked('deny');
  expect(await vault.signBoxRequestV1(context(), request, no.ask)).toEqual(refused('denied'));
  // The refusal was not remembered and used up no date: the person is asked again, and the event
  // is still dated T.
  expect(await sign()).toMatchObject({ created_at: T });
  const [scope] = asked;
  // Withdrawing takes the very scope that was shown in the prompt. The next request must then ask
  // a second time.
  if (scope) await vault.withdraw(context(), scope);
  await sign();
  expect(asked.length).toBe(2);
});

test('the device signs requests of a few kinds only', async () => {
  const { vault, context, sign } = await setUp();
  await vault.overview(context());
  const id = device;
  // Expected outcome, method, path and payload. A row without a payload gets the digest of
  // nothing; id serves as the digest of some body. The slot numbers lie on both sides of
  // 4294967295, and the path ending in a line break shows that the whole path must match.
  const cases: [boolean, string, string, string?][] = [
    [true, 'PUT', `/qmls/v1/mailboxes/${id}/records`, id],
    [true, 'DELETE', `/qmls/v1/packages/${id}`],
    [false, 'DELETE', `/qmls/v1/packages/${id}`, id],
    [true, 'PUT', `/qmls/v1/slots/${id}/4294967295`, id],
    [false, 'PUT', `/qmls/v1/slots/${id}/4294967296`, id],
    [false, 'PUT', `/qmls/v1/slots/${id}/01`, id],
    [true, 'POST', `/qmls/v1/slots/${id}/0/status`, id],
    [false, 'GET', '/qmls/v1/capabilities/'],
    [false, 'GET', '/qmls/v1/capabilities\n'],
    [false, 'GET', '/qmls/v1/capabilities', id],
    [false, 'POST', '/qmls/v1/capabilities'],
  ];
  for (const [isSigned, method, path, sent = payload] of cases) {
    const signed = await sign({ ...request, method, path, payload: sent });
    expect(typeof signed === 'string' ? signed : 'signed', `${method} ${path}`).toBe(isSigned ? 'signed' : 'malformed');
  }
});
