import { describe, expect, test } from 'vitest';
import { binding, decision, offerOf } from './agents-fixture.ts';
import { checkApplicationBinding } from './binding.ts';
import { cardDisclosureHash, checkCardDisclosure } from './disclosure.ts';
import { parseResultEvidence } from './proposal.ts';
import { checkReviewedRoomAction } from './room-action.ts';

const CARD = { id: 'c1', title: 'Sow the beans', description: '', archived: false };

test('a card has the same hash everywhere', () => {
  expect(cardDisclosureHash(CARD)).toBe('8972982a3b8e8a0ea826f2e23a84a92a8ea4bbcfcbe5c5d9196453c5f9e7ba04');
});

describe('an offer', () => {
  test('is a copy of what was checked', () => {
    const offer = offerOf(CARD);
    expect(checkCardDisclosure(offer)).toEqual(offer);
    expect(checkCardDisclosure(offer).operation).not.toBe(offer.operation);
  });

  const { operation } = offerOf(CARD);
  const inputs = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, at) => [`i${at}`, 'x']));
  test.each([
    ['Invalid card disclosure', { more: 1 }],
    ['Invalid disclosure identifiers', { phase: 'sent' }],
    ['Invalid disclosure identity', { room: 'x' }],
    ['Invalid disclosed assignment', { operation: { ...operation, objective: ' ' } }],
    ['Invalid disclosed assignment', { operation: { ...operation, secret: 'x' } }],
    ['Invalid assignment action', { operation: { ...operation, action: '' } }],
    ['Invalid assignment inputs', { operation: { ...operation, inputs: inputs(9) } }],
    ['Disclosure content changed', { operation: { ...operation, inputs: inputs(8) } }],
    ['Disclosure content changed', { operation: Object.fromEntries(Object.entries(operation).reverse()) }],
    ['Assignment does not match its disclosure request', { requestId: crypto.randomUUID() }],
  ])('is refused: %s', (message, change) => {
    expect(() => checkCardDisclosure({ ...offerOf(CARD), ...change })).toThrow(message);
  });
});

test.each([
  ['Unsupported reviewed room action', { op: 'claim' }],
  ['Invalid room action fields', { op: 'reject', result: 'a'.repeat(64) }],
  ['Answer must be 1–2,000 characters', { op: 'answer', text: ' ' }],
  ['Invalid stop purpose', { op: 'stop', reason: 'Rain', purpose: 'pause' }],
  ['Invalid result identity', { op: 'accept', result: 'x' }],
])('a decision is refused: %s', (message, operation) => {
  const answer = decision(offerOf(CARD), { op: 'answer', text: 'Two rows' });
  expect(checkReviewedRoomAction(answer)).toEqual(answer);
  expect(() => checkReviewedRoomAction({ ...answer, operation })).toThrow(message);
});

const proposal = (change: object) => JSON.stringify({ format: 'plosket-card-proposal', version: 1, change });

test('a result is words for people, or a proposal', () => {
  expect(['Done', '  [1]', '{no json'].map(parseResultEvidence)).toEqual([null, null, null]);
  expect(parseResultEvidence(proposal({ description: '', dueDate: null }))).toEqual({ description: '', dueDate: null });
});

test.each([
  ['{}', 'Invalid agent proposal fields'],
  [proposal({}), 'The proposal has no changes.'],
  [proposal({ assignees: [] }), 'Invalid agent proposal fields'],
  [proposal({ title: '  ' }), 'Invalid agent proposal text'],
  [proposal({ dueDate: '2026-02-30' }), 'Invalid agent proposal date'],
  ['x'.repeat(6001), 'Result evidence is too long'],
])('a proposal that cannot be followed is refused: %s', (evidence, message) => {
  expect(() => parseResultEvidence(evidence)).toThrow(message);
});

test('an approval names what it was given for', () => {
  const approved = binding(offerOf(CARD), CARD, { title: 'Sow the peas' });
  expect(checkApplicationBinding(approved)).toEqual(approved);
  const faulty = { ...approved, source: { ...approved.source, attempt: 0 } };
  expect(() => checkApplicationBinding(faulty)).toThrow('Invalid result attempt');
});
