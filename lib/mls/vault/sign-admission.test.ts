/*
 * Runs the admission signing against vaults from the fixture, with a clock that the tests move and
 * an ask callback that records its prompts. Requests come from requestWith, which fills a valid
 * core and lets a test replace fields by position. The first test walks one operation through
 * approval, repetition, denial and a reopened window, so its steps depend on their order. The
 * second shows that unsuitable requests are turned away before the person is asked.
 */
import { expect, test } from 'vitest';
import { toBase64url, toHex, utf8 } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { createMemoryStore } from '../../storage/memory-store.ts';
import { createRevisionSignal } from '../../storage/rendezvous-vault.ts';
import { openAdmissionFragment } from '../formats/admission-request.ts';
import { device, person, repeated } from '../formats/formats-fixture.ts';
import { type AdmissionPrompt, type AdmissionProofRequest, createAdmissionSigning } from './sign-admission.ts';
import { createVaults, T } from './vault-fixture.ts';

const refused = (refusal: string) => ({ ok: false, refusal });
const id = (byte: number) => toHex(repeated(byte));
const fragment = toBase64url(utf8(JSON.stringify([4, toBase64url(repeated(7)), person])));

async function setUp() {
  const { credential, coordinator, openWindow, world } = await createVaults();
  const { context, reopen } = openWindow();
  const signal = createRevisionSignal(createMemoryStore(), 'revision');
  const signing = createAdmissionSigning({ coordinator, signal, now: () => world.now });
  const { id: eventId, pubkey, created_at, kind, tags, content, sig } = credential;
  // The signing code compares the credential in the core as JSON text, so these seven fields must
  // keep this order; swapping two would make the requests malformed.
  const word = [eventId, pubkey, created_at, kind, tags, content, sig];

  function requestWith(operation: string, changes: Readonly<Record<number, unknown>> = {}): AdmissionProofRequest {
    const core: unknown[] = [
      4,
      'quendle/v4/mls-request',
      openAdmissionFragment(fragment)?.id,
      person,
      device,
      operation,
      id(6),
      person,
      device,
      device,
      device,
      word,
      id(12),
      '0',
      T + 600,
      T,
      T + 90,
    ];
    // Keys are positions in the list above: { 6: id(8) } replaces id(6) and leaves the operation
    // at position 5 alone.
    for (const [position, value] of Object.entries(changes)) core[Number(position)] = value;
    return { v: 4, role: 'engine-device', fragment, core: JSON.stringify(core) };
  }

  const asked: AdmissionPrompt[] = [];
  const sign = (request: AdmissionProofRequest, answer: 'approve' | 'deny' = 'approve') =>
    signing.signMlsAdmissionProofV4(context(), request, async (prompt) => {
      asked.push(prompt);
      return answer;
    });
  return { signing, requestWith, sign, asked, world, word, reopen };
}

test('an operation is proved once, for the request that the person has seen', async () => {
  const { signing, requestWith, sign, asked, reopen } = await setUp();
  const request = requestWith(id(1));
  const proof = await sign(request);
  if (!proof.ok) throw new Error(proof.refusal);
  const [eventId, pubkey, created_at, kind, tags, content, sig] = JSON.parse(proof.value.event);
  const event: NostrEvent = { id: eventId, pubkey, created_at, kind, tags, content, sig };
  expect([event.pubkey, verifyEventUncached(event)]).toEqual([device, true]);
  expect(JSON.parse(event.content)).toEqual([4, proof.value.coreDigest]);
  expect(asked).toMatchObject([{ operation: id(1), persona: person, core: request.core }]);

  // The journal already holds this operation, so the stored event comes back without a second
  // prompt.
  expect(await sign(request)).toEqual(proof);
  expect(signing.acceptAdmissionProofReply(request, proof.value)).toEqual(proof);
  expect(signing.acceptAdmissionProofReply(requestWith(id(2)), proof.value)).toEqual(refused('replay'));
  // The operation is the same but the core differs, so its digest no longer matches the journal
  // entry.
  expect(await sign(requestWith(id(1), { 6: id(8) }))).toEqual(refused('replay'));
  expect(await sign(requestWith(id(2)), 'deny')).toEqual(refused('denied'));
  // The callback would approve now, but the earlier no is in the journal and is final for this
  // operation.
  expect(await sign(requestWith(id(2)))).toEqual(refused('denied'));
  expect(asked).toHaveLength(2);
  reopen();
  // The journal entry remembers the revision it was made under, and the reopened window has
  // another one.
  expect(await sign(request)).toEqual(refused('stale'));
});

test('no request is proved for another device or person, or too late', async () => {
  const { requestWith, sign, asked, world, word } = await setUp();
  const changes = [
    { 7: device },
    { 9: person },
    { 11: word.with(5, 'another word') },
    { 14: T + 604_801 },
    { 2: id(3) },
  ];
  // One field differs from the accepted core in each round, so that field alone causes the
  // refusal.
  for (const change of changes) expect(await sign(requestWith(id(1), change))).toEqual(refused('malformed'));
  // The core carries T + 90 in its last position, and in that very second the request is already
  // too late.
  world.now = T + 90;
  expect(await sign(requestWith(id(1)))).toEqual(refused('malformed'));
  expect(asked).toEqual([]);
});
