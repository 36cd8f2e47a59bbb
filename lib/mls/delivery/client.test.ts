/*
 * Tests the delivery client against a home server that mostly runs in the same process: what it
 * stores and gives back, which answers the client accepts, and which requests it never sends.
 * `createDelivery` gives a client together with its box, store, clock and line, and a test
 * replaces `line.request` to falsify, hold, repeat or block the traffic. Later tests turn to
 * consent, time limits and the number of requests under way. The last one goes over a real device
 * link to a home server that is restarted on the same folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { TovrelEngine } from '../../../testing/device-link-engine.js';
import { startHomeServer } from '../../../testing/home-server.ts';
import { concatBytes, toBase64, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { readPairingCode } from '../../device-link/pairing-code.ts';
import type { LinkAnswer } from '../../device-link/ports.ts';
import { encodePackageRegistration } from '../formats/package-registration.ts';
import type { AskConsent } from '../vault/consent.ts';
import { T } from '../vault/vault-fixture.ts';
import { createMlsDeliveryClient } from './client.ts';
import { createDelivery, json } from './delivery-fixture.ts';
import type { RequestSeen } from './requests.ts';

/**
 * The letter must be a small one from a to f: the client takes 64 such digits as an identifier and
 * rejects the same length in capitals.
 */
const id = (letter: string) => letter.repeat(64);
const [MAILBOX, SLOT, PACKAGE] = [id('a'), id('b'), id('c')];
const [one, other] = [utf8('one'), utf8('other')];
const receiptOf = (envelope: Uint8Array) => toHex(sha256(envelope));
const ok = (value: unknown) => ({ state: 'ok', value, serverTime: T });

test('a message to a mailbox is found there, until it is acknowledged', async () => {
  const { client, box, asked } = await createDelivery();
  expect(await client.capabilities()).toEqual({
    state: 'ok',
    value: { installation: box.installation },
    serverTime: null,
  });
  const sent = one.slice();
  const stored = client.deposit(MAILBOX, sent);
  // The caller's bytes are overwritten while the deposit is under way. The receipt must still be
  // that of `one`, so the client has to take its copy before it first waits.
  sent.fill(0);
  const receipt = receiptOf(one);
  expect(await stored).toEqual(ok({ duplicate: false, receipt, welcomeAcknowledged: null }));
  expect(await client.deposit(MAILBOX, one)).toEqual(ok({ duplicate: true, receipt, welcomeAcknowledged: null }));
  // With the message above this makes 65 records, one more than a page holds. The first page ends
  // with byte 62, and byte 63 is left for the second.
  for (let number = 0; number < 64; number++) box.deposit(id('d'), Uint8Array.of(number));

  const first = await client.fetch([MAILBOX, id('d')], null);
  if (first.state !== 'ok') throw new Error(first.state);
  expect(first.value.records[0]).toEqual({ mailbox: MAILBOX, receipt, envelope: one });
  const rest = await client.fetch([MAILBOX, id('d')], first.value.next);
  expect(rest).toMatchObject({ value: { records: [{ mailbox: id('d'), envelope: Uint8Array.of(63) }], next: null } });
  expect(await client.ack(first.value.records)).toEqual(ok({ deleted: true, acked: 64 }));
  expect(await client.fetch([MAILBOX], null)).toEqual(ok({ records: [], next: null }));
  // The lists must be equally long: one question to the person covers all the requests of this
  // test.
  expect(asked).toMatchObject([{ homeBox: box.homeBox, method: 'signBoxRequestV1/1' }]);
});

test('every member hears of the first commit in a slot', async () => {
  const { client } = await createDelivery();
  expect(await client.slotStatus(SLOT, 2)).toEqual(ok({ state: 'empty' }));
  const told = { attempt: 2, receipt: receiptOf(one) };
  expect(await client.depositSlot(SLOT, 2, one)).toMatchObject(ok({ outcome: 'won', ...told }));
  expect(await client.depositSlot(SLOT, 2, one)).toMatchObject(ok({ outcome: 'duplicate', ...told }));
  // Other bytes for a filled slot do not replace the first ones. The loser is told the receipt of
  // the winner, which is why `told` fits here too.
  expect(await client.depositSlot(SLOT, 2, other)).toMatchObject(ok({ outcome: 'taken', ...told }));
  expect(await client.slotStatus(SLOT, 2)).toMatchObject(ok({ state: 'filled', ...told, envelope: one }));
});

test('a package waits until it is withdrawn, and the home server signs for it', async () => {
  const { client, box } = await createDelivery();
  // 604,800 seconds are seven days, the longest time accepted. One second more is rejected further
  // down.
  const request = { packageId: PACKAGE, welcomeMailbox: MAILBOX, expiresAt: T + 604_800 };
  expect(await client.registerPackage(request, T)).toEqual(ok({ fresh: true }));
  expect(await client.registerPackageSettled(request, T)).toEqual(ok({ fresh: false }));
  const names = { node: box.homeBox, installation: box.installation };
  const signed = await client.registerInvitationPackageSettled(encodePackageRegistration({ ...names, ...request }), T);
  expect(signed).toMatchObject(ok({ fresh: false }));
  // In the first test this field was null. Now a registered package names the mailbox for its
  // welcome, so the answer says whether that welcome was acknowledged.
  expect(await client.deposit(MAILBOX, one)).toMatchObject({ value: { welcomeAcknowledged: false } });
  expect(await client.withdrawPackage(PACKAGE)).toEqual(ok(undefined));
  expect(await client.withdrawPackage(PACKAGE)).toMatchObject({ state: 'refused', status: 404, code: 'not-found' });

  await expect(client.registerPackage({ ...request, expiresAt: T + 604_801 }, T)).rejects.toThrow(
    'Invalid MLS package expiry.',
  );
  // The later `node` overrides the one from `names`, so the registration is well formed but meant
  // for another home server.
  const elsewhere = encodePackageRegistration({ ...names, ...request, node: SLOT });
  await expect(client.registerInvitationPackageSettled(elsewhere, T)).rejects.toThrow('names another paired node');
});

test('an answer counts only if it fits the question', async () => {
  const { client, box, line } = await createDelivery();
  let reply: LinkAnswer = json(200, '');
  // From here on the line gives whatever `reply` holds, regardless of the question. The loop below
  // sets it anew for each case.
  line.request = async () => reply;
  const head = { v: 1, server_time: T };
  const receipt = receiptOf(one);
  // The box really fills the slot and signs for it. So a receipt for another slot or attempt is
  // genuine, and can be turned down only for not fitting the question.
  const signedFor = (slot: string, attempt: number, envelope = one) =>
    toBase64(box.depositSlot(slot, attempt, envelope).value.signedReceipt);
  const signed = signedFor(SLOT, 1);
  const taken = { ...head, attempt: 1, receipt, signed_receipt: signed };
  const filled = { ...taken, code: 'filled', envelope: toBase64(one) };
  // One byte is changed, while length and encoding stay right.
  const ofOtherBox = toBase64(fromBase64(signed).with(1, 0));
  const record = { mailbox: MAILBOX, receipt, envelope: toBase64(one) };
  const page = { ...head, code: 'ok', records: [record], next: null };
  // The 65 records are all distinct and carry fitting receipts, so their number alone is wrong.
  // Without the first, 64 are left and pass.
  const many = Array.from({ length: 65 }, (_, at) => {
    const envelope = Uint8Array.of(at);
    return { mailbox: MAILBOX, receipt: receiptOf(envelope), envelope: toBase64(envelope) };
  });

  // The questions stay the same throughout. Whether an answer is good depends on the reply alone.
  const questions = {
    deposit: () => client.deposit(MAILBOX, one),
    depositSlot: () => client.depositSlot(SLOT, 1, one),
    status: () => client.slotStatus(SLOT, 1),
    fetch: () => client.fetch([MAILBOX], null),
    ack: () => client.ack([record]),
    capabilities: () => client.capabilities(),
    register: () =>
      client.registerInvitationPackageSettled(
        encodePackageRegistration({
          node: box.homeBox,
          installation: box.installation,
          packageId: PACKAGE,
          welcomeMailbox: MAILBOX,
          expiresAt: T + 1,
        }),
        T,
      ),
  };
  const stored = { ...head, code: 'stored', receipt };
  // Each row pairs a question with a reply and the state it must lead to. Some bad replies would
  // look right after ordinary JSON parsing, such as `1.0` for 1 or a repeated `v`, so the text
  // itself has to be checked. A slot receipt may come without a signature, but one that is there
  // must fit slot, attempt and box. The questions concern attempt 1: "expired" must name that
  // attempt, while "void" must name another, here 2.
  const cases: readonly [keyof typeof questions, state: string, status: number, body: object | string][] = [
    ['deposit', 'ok', 201, { ...stored, welcome: { acknowledged: true } }],
    ['deposit', 'malformed', 200, stored],
    ['deposit', 'malformed', 201, { ...stored, receipt: receiptOf(other) }],
    ['deposit', 'malformed', 201, { ...stored, welcome: { acknowledged: 1 } }],
    ['deposit', 'malformed', 201, { ...stored, welcome: null }],
    ['deposit', 'malformed', 201, { ...stored, more: 1 }],
    ['deposit', 'malformed', 201, { ...stored, server_time: 2 ** 53 }],
    ['deposit', 'malformed', 201, JSON.stringify(stored).replace('"v":1', '"v":1.0')],
    ['deposit', 'malformed', 201, JSON.stringify(stored).replace('"v":1', '"v":1,"v":1')],
    ['deposit', 'malformed', 201, `${JSON.stringify(stored)}${' '.repeat(131_072)}`],
    ['deposit', 'malformed', 201, ''],
    ['deposit', 'malformed', 199, stored],
    ['depositSlot', 'ok', 201, { ...taken, code: 'won' }],
    ['depositSlot', 'ok', 201, { ...head, code: 'won', attempt: 1, receipt }],
    ['depositSlot', 'malformed', 201, { ...taken, code: 'won', attempt: 2, signed_receipt: signedFor(SLOT, 2) }],
    ['depositSlot', 'malformed', 201, { ...taken, code: 'won', signed_receipt: signedFor(MAILBOX, 1) }],
    ['depositSlot', 'malformed', 201, { ...taken, code: 'won', signed_receipt: ofOtherBox }],
    ['depositSlot', 'malformed', 201, { ...taken, code: 'won', signed_receipt: toBase64(fromBase64(signed).slice(1)) }],
    ['depositSlot', 'malformed', 201, { ...taken, code: 'won', signed_receipt: `${signed.slice(0, -2)}B=` }],
    ['depositSlot', 'refused', 409, { ...head, code: 'conflict' }],
    ['depositSlot', 'malformed', 409, { ...head, code: 'expired' }],
    ['status', 'ok', 200, filled],
    ['status', 'malformed', 200, { ...filled, envelope: toBase64(other) }],
    ['status', 'malformed', 200, { ...taken, code: 'filled' }],
    ['status', 'ok', 200, { ...taken, code: 'expired' }],
    ['status', 'malformed', 200, { ...taken, code: 'void' }],
    ['status', 'ok', 200, { ...taken, code: 'void', attempt: 2, signed_receipt: signedFor(SLOT, 2) }],
    ['status', 'malformed', 200, { ...taken, code: 'expired', attempt: 2, signed_receipt: signedFor(SLOT, 2) }],
    ['status', 'malformed', 200, { ...head, code: 'empty', attempt: 1 }],
    ['fetch', 'ok', 200, page],
    ['fetch', 'ok', 200, { ...page, records: many.slice(1) }],
    ['fetch', 'malformed', 200, { ...page, records: many }],
    ['fetch', 'malformed', 200, { ...page, records: [record, record] }],
    ['fetch', 'malformed', 200, { ...page, records: [{ ...record, mailbox: SLOT }] }],
    ['fetch', 'malformed', 200, { ...page, next: '!' }],
    ['ack', 'ok', 200, { ...head, code: 'marked', acked: 0 }],
    ['ack', 'malformed', 200, { ...head, code: 'deleted', acked: 2 }],
    ['capabilities', 'malformed', 200, 'none'],
    ['register', 'malformed', 201, { ...head, code: 'registered', registrationReceipt: '00'.repeat(201) }],
    ['ack', 'refused', 503, ''],
    ['ack', 'refused', 429, { ...head, code: 'busy' }],
    ['ack', 'malformed', 429, { ...head, code: 'busy', more: 1 }],
    ['ack', 'malformed', 429, { ...head, code: 'lazy' }],
  ];
  for (const [question, state, status, body] of cases) {
    reply = json(status, body);
    const answer = await questions[question]();
    // The message names the failing case. It is cut short because one of the bodies is over
    // 131,072 characters long.
    expect(answer.state, `${question} ${status} ${JSON.stringify(body).slice(0, 400)}`).toBe(state);
    // A refusal with an empty body still counts as a refusal, but there is no code or time to
    // report.
    if (body === '' && state === 'refused') expect(answer).toMatchObject({ code: null, serverTime: null });
  }
});

test('a request that could have no answer is not sent', async () => {
  const { client, needs, line } = await createDelivery();
  // Anything that reaches the line fails with an error that none of the cases below expects.
  line.request = async () => {
    throw new Error('This was sent.');
  };
  const record = { mailbox: MAILBOX, receipt: SLOT };
  // The limits are tried from outside: 2 ** 32 is the first number that no longer fits in 32 bits,
  // and an envelope may be neither empty nor too long. Naming a mailbox or a record twice is a
  // fault as well.
  const cases: readonly [fault: string, ask: () => Promise<unknown>][] = [
    ['Invalid MLS identifier.', () => client.deposit('A'.repeat(64), one)],
    ['Invalid MLS envelope.', () => client.deposit(MAILBOX, new Uint8Array())],
    ['Invalid MLS envelope.', () => client.depositSlot(SLOT, 0, new Uint8Array(1_048_621))],
    ['Invalid MLS integer.', () => client.slotStatus(SLOT, 2 ** 32)],
    ['Invalid MLS mailbox count.', () => client.fetch([], null)],
    ['Invalid MLS fetch cursor or mailboxes.', () => client.fetch([MAILBOX, MAILBOX], null)],
    ['Invalid MLS fetch cursor or mailboxes.', () => client.fetch([MAILBOX], '')],
    ['Invalid MLS acknowledgement count.', () => client.ack([])],
    ['Duplicate MLS acknowledgement.', () => client.ack([record, record])],
  ];
  for (const [fault, ask] of cases) await expect(ask()).rejects.toThrow(fault);
  // These two faults are thrown at once, when the client is made, and not through a promise.
  expect(() => createMlsDeliveryClient({ ...needs, timeoutMs: 60_001 })).toThrow('Invalid MLS box route.');
  expect(() => createMlsDeliveryClient({ ...needs, box: SLOT })).toThrow('MLS box and paired Tovrel identity differ.');
  // A request that passes the checks does reach the throwing line, and the client turns that error
  // into "unavailable". So the rejections above came before any sending.
  expect(await client.capabilities()).toEqual({ state: 'unavailable' });
});

test('the home server hears only what the person lets this device sign, and each signature once', async () => {
  const { client, line, store } = await createDelivery();
  // The body grows by three bytes after the client has signed the request, so the signature no
  // longer fits.
  line.request = async (request) => store.answer({ ...request, body: concatBytes(request.body, one) });
  expect(await client.deposit(MAILBOX, one)).toMatchObject({ state: 'refused', status: 401, code: 'authentication' });
  // The store gets the same signed request twice, and the client sees the second answer.
  line.request = async (request) => {
    store.answer(request);
    return store.answer(request);
  };
  expect(await client.deposit(MAILBOX, one)).toMatchObject({ state: 'refused', code: 'replay', serverTime: T });

  const refusing = await createDelivery({ consent: async () => 'deny' });
  expect(await refusing.client.capabilities()).toEqual({ state: 'not-signed', reason: 'denied' });
  // After this the old client is no longer current, and that comes before the denied consent: the
  // answer changes from "not-signed" to "unavailable".
  refusing.reopen();
  expect(refusing.client.isCurrent()).toBe(false);
  expect(await refusing.client.capabilities()).toEqual({ state: 'unavailable' });
});

test('the home server answers a program that was started again within a second', async () => {
  const [before, after] = [await createDelivery(), await createDelivery()];
  // Both clients now send over the first one's line. The second starts on its own after three
  // requests of the other, and its request must not be taken for a repeated one.
  after.line.request = before.line.request;
  for (let time = 0; time < 3; time++) await before.client.capabilities();
  expect(await after.client.capabilities()).toMatchObject({ state: 'ok' });
});

test('the home server still answers when the person reads for a minute before allowing a request', async () => {
  const consent = vi.fn<AskConsent>();
  // Does nothing until the client asks for consent. Then the mock puts the way to approve here and
  // resolves `asked`.
  let answer = (_: 'approve') => {};
  const asked = new Promise<void>((isAsked) => {
    consent.mockImplementation(
      () =>
        new Promise((resolve) => {
          answer = resolve;
          isAsked();
        }),
    );
  });
  const { client, clock } = await createDelivery({ consent });
  const capabilities = client.capabilities();
  await asked;
  // The minute has to pass while the question is open, hence the wait for `asked`. It is three
  // times the 20 seconds after which a caller in the next test gives up, so time spent on consent
  // must not use up the wait for an answer.
  await clock.pass(60_000);
  answer('approve');
  expect(await capabilities).toMatchObject({ state: 'ok' });
});

test('a caller who has waited too long goes on without an answer, and the request under way still counts', async () => {
  const seen: RequestSeen[] = [];
  const { client, line, clock, store } = await createDelivery({ observer: (each) => seen.push(each) });
  const held: (() => void)[] = [];
  let arrived = () => {};
  line.request = (request) =>
    new Promise((resolve) => {
      // The store sees a request only when its entry in `held` is called. Until then the request
      // is on its way without an answer.
      held.push(() => resolve(store.answer(request)));
      arrived();
    });
  const onLine = () =>
    new Promise<void>((resolve) => {
      arrived = resolve;
    });

  // Made before the request starts. Otherwise the request could arrive while `arrived` still does
  // nothing, and the wait would never end.
  let there = onLine();
  const late = client.deposit(MAILBOX, one);
  await there;
  there = onLine();
  const registering = client.registerPackageSettled(
    { packageId: PACKAGE, welcomeMailbox: MAILBOX, expiresAt: T + 60 },
    T,
  );
  await there;
  await clock.pass(20_000);
  expect(await late).toEqual({ state: 'unavailable' });
  // Just one caller has gone on, the one of the deposit. The registration was sent through the
  // "settled" variant, which keeps waiting beyond the 20 seconds.
  expect(seen.filter(({ phase }) => phase === 'caller-return')).toEqual([
    { request: 1, phase: 'caller-return', elapsedMs: 20_000, result: 'unavailable' },
  ]);

  // With the two requests under way these make 32, and the next one is turned away as busy. So the
  // deposit keeps its place although its caller has left.
  const more = Array.from({ length: 30 }, (_, at) => client.slotStatus(SLOT, at));
  expect(await client.capabilities()).toEqual({ state: 'not-signed', reason: 'busy' });
  client.invalidate();
  expect(new Set((await Promise.all(more)).map(({ state }) => state))).toEqual(new Set(['unavailable']));

  line.request = async (request) => store.answer(request);
  for (const answer of held) answer();
  // The home server's answer comes after `invalidate`, so the caller does not get it, even from
  // the variant that waits.
  expect(await registering).toEqual({ state: 'unavailable' });
  await client.settled();
  // 2 held requests and 30 more: the work of each comes to its end, whatever its caller was told.
  // The one turned away as busy is not among them, and afterwards there is room again.
  expect(seen.filter(({ phase }) => phase === 'work-settled')).toHaveLength(32);
  expect(await client.capabilities()).toMatchObject({ state: 'ok' });
});

test('a home server is asked over the device link, and knows after a restart what it knew', async () => {
  // Only the date is set, to the time the pairing code is read at. Timers stay real, since the
  // sockets need them.
  vi.useFakeTimers({ toFake: ['Date'], now: T * 1000 });
  vi.stubGlobal('WebSocket', UntestedWebSocket);
  // The folder outlives the first home server. What the second one knows can come from nowhere
  // else.
  const folder = mkdtempSync(join(tmpdir(), 'quendle-home-'));
  try {
    let home = await startHomeServer({ folder });
    const config = { account: MAILBOX, transportSeed: new Uint8Array(32), routes: [] };
    // The address is read at each start, so the second link finds the restarted home server even
    // if its address has changed.
    const start = () => TovrelEngine.start({ ...config, relayUrls: [home.url] });
    let link = await start();
    const route = await link.pairRoute(readPairingCode(home.pairingCode(), T));
    // Bytes 5 to 36 of the card, 32 in all, give the 64 hex digits that name the box. The client
    // refuses a box that differs from the paired identity.
    const box = toHex(route.card.subarray(5, 37));
    // `link` is looked up at each request. So the same client goes on over the new link after the
    // restart, without being made again.
    const { client } = await createDelivery({ transport: { request: (request) => link.request(request) }, route, box });

    const before = await client.capabilities();
    expect(before.state).toBe('ok');
    await client.deposit(MAILBOX, one);
    await client.depositSlot(SLOT, 0, one);
    link.stop();
    await home.close();

    home = await startHomeServer({ folder });
    link = await start();
    // The answer holds the installation, which must therefore be the same after the restart.
    expect(await client.capabilities()).toEqual(before);
    expect(await client.fetch([MAILBOX], null)).toMatchObject({ value: { records: [{ envelope: one }] } });
    // Attempt 0 was filled with `one` before the restart, so other bytes come too late.
    expect(await client.depositSlot(SLOT, 0, other)).toMatchObject({ value: { outcome: 'taken' } });
    link.stop();
    await home.close();
  } finally {
    // Runs after a failure too, so that neither the folder nor the changed date and socket reach
    // other tests.
    rmSync(folder, { recursive: true });
    vi.unstubAllGlobals();
    vi.useRealTimers();
  }
});

/** The certificate is one of this test. */
class UntestedWebSocket extends WebSocket {
  constructor(url: string) {
    super(url, { rejectUnauthorized: false });
  }
}

/**
 * May stand below the tests that use it, because their bodies run after the whole module has been
 * evaluated.
 */
const fromBase64 = (text: string): Uint8Array => new Uint8Array(Buffer.from(text, 'base64'));
