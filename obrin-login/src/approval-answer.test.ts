/*
 * Builds gift-wrapped answers with the signer fixture and reads them back against one request, so
 * that a case changes one part of a good answer and looks at the verdict. The link and the request
 * share challenge, origin and session key, so a mismatch is put in on purpose. The reading time is
 * a parameter, which lets age be tested without a clock.
 */
import { expect, test } from 'vitest';
import { fromHex } from '../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { readApprovalAnswer } from './approval-answer.ts';
import { PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import { type Answer, answerRequest } from './signer-app-fixture.ts';

const NOW = 1_700_000_000;
const ann = fromHex(SECRET_1);
const sessionKey = new Uint8Array(32).fill(7);
const request = { requestId: 'ab'.repeat(32), sessionKey, origin: 'https://app.example' };
const query = new URLSearchParams({
  challenge: request.requestId,
  origin: request.origin,
  sessionPubkey: publicKeyOf(sessionKey),
});
const link = `https://signer.example/?${query}`;
const read = (answer: Partial<Answer> = {}, at = NOW) =>
  readApprovalAnswer(answerRequest(link, { secretKey: ann, now: NOW, ...answer }), request, at);

test('an approval says who the person is, and only what can be used of the rest', () => {
  const approved = { pubkey: PUBKEY_1, authEvent: { kind: 21236, pubkey: PUBKEY_1 } };
  const [bunkerUri, credential] = ['Bunker://key?relay=wss%3A%2F%2Fr.example', { any: 'thing' }];
  const payload = { displayName: ' \u202eAnn\u200b\n ', bunkerUri, credential };
  expect(read({ payload })).toMatchObject({ ...approved, displayName: 'Ann', bunkerUri, credential, createdAt: NOW });

  // Nothing is left of this name once its invisible characters are gone, and the link has another
  // scheme. Both keys are then missing from the result, not present and undefined.
  const useless = read({ payload: { displayName: '\u200b\u0007', bunkerUri: 'nostrconnect://key' } });
  expect(useless).toMatchObject(approved);
  expect(Object.keys(useless as object)).toEqual(['pubkey', 'authEvent', 'createdAt']);
});

test('a refusal needs no proof, and what is old says so', () => {
  // The status is read before the content, so the wrong payload type does not matter here.
  expect(read({ status: 'rejected', payload: { type: 'x' } })).toBe('denied');
  // The limit is inclusive: a difference of 300 seconds still counts, 301 does not.
  expect(read({}, NOW + 300)).toMatchObject({ pubkey: PUBKEY_1 });
  expect(read({}, NOW + 301)).toBe('stale');
  // Only the proof is made old. It is verified against its own time first, so its age gives
  // `stale` and not null.
  expect(read({ proof: { created_at: NOW - 301 } })).toBe('stale');
});

test('an answer that is not for this request, or proves nothing, is passed over', () => {
  const tags = (origin: string, challenge = request.requestId) => [
    ['challenge', challenge],
    ['origin', origin],
  ];
  for (const [what, answer] of [
    ['for another page', { proof: { tags: tags('https://app.example/') } }],
    ['for another challenge', { proof: { tags: tags(request.origin, 'ac'.repeat(32)) } }],
    ["somebody else's proof", { provenBy: sessionKey }],
    ['another kind of message', { payload: { type: 'hello' } }],
    ['no decision', { status: 'seen' }],
  ] as const) {
    expect(read(answer), what).toBeNull();
  }
  const wrap = answerRequest(link, { secretKey: ann, now: NOW });
  // The wrap is sealed to the session key, so another key cannot open it. In the case after this
  // it opens, but its session tag names another request.
  expect(readApprovalAnswer(wrap, { ...request, sessionKey: ann }, NOW)).toBeNull();
  expect(readApprovalAnswer(wrap, { ...request, requestId: 'ac'.repeat(32) }, NOW)).toBeNull();
});
