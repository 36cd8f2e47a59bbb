/*
 * Tries the uncached check and the two remembering ones on events signed with one fixed key. Mocks
 * around or in place of the real check count its calls, which tells an answer from memory from a
 * fresh verification.
 */
import { expect, it, vi } from 'vitest';
import { signEvent } from './event.ts';
import { boundedEventVerifier, signatureMemory, verifyEventUncached } from './event-verifier.ts';

const secretKey = new Uint8Array(32).fill(1);
const eventOf = (content: string) =>
  signEvent(
    {
      kind: 1,
      created_at: 1_767_225_600,
      tags: [
        ['d', 'a'],
        ['e', 'b'],
      ],
      content,
    },
    secretKey,
  );

it('an event is valid only with the fields that were signed', () => {
  const event = eventOf('hello');
  expect(verifyEventUncached(event)).toBe(true);
  const forged = { ...event, content: 'hallo' };
  // Here the id fits the content, so only the signature, made over the old id, gives the event
  // away.
  const withOwnId = { ...forged, id: eventOf('hallo').id };
  for (const each of [forged, withOwnId, { ...event, sig: '00' }, { ...event, pubkey: 'ff'.repeat(32) }]) {
    expect(verifyEventUncached(each)).toBe(false);
  }
});

it('checks a signature once, and does not accept other content under a known id', () => {
  const check = vi.fn(verifyEventUncached);
  const verify = boundedEventVerifier(8, check);
  const event = eventOf('hello');
  // A refused event must not be remembered, or the genuine one with this id would fail next.
  expect(verify({ ...event, content: 'forged first' })).toBe(false);
  expect(verify(event)).toBe(true);
  expect(verify({ ...event })).toBe(true);
  expect(check).toHaveBeenCalledTimes(2);
  expect(verify({ ...event, content: 'hallo' })).toBe(false);
  expect(verify({ ...event, tags: event.tags.toReversed() })).toBe(false);
});

it('forgets the oldest event first', () => {
  const check = vi.fn(() => true);
  const verify = boundedEventVerifier(2, check);
  const [a, b, c] = [eventOf('a'), eventOf('b'), eventOf('c')];
  // The second a is a hit that does not renew its place, so c pushes out a. Then b is a hit and a
  // is checked again: four checks.
  for (const event of [a, b, a, c, b, a]) verify(event);
  expect(check.mock.calls.length).toBe(4);
  for (const capacity of [0, 1.5, 2 ** 53]) {
    expect(() => boundedEventVerifier(capacity)).toThrow('Event verification cache size must be a positive integer');
  }
});

it('two valid signatures for one id are both accepted', () => {
  const verify = signatureMemory(8);
  // No randomness is passed, so the signatures differ under one id.
  const [first, second] = [eventOf('same'), eventOf('same')];
  expect(first.id === second.id && first.sig !== second.sig).toBe(true);
  expect([first, second, first].map(verify)).toEqual([true, true, true]);
  expect(verify({ ...first, content: 'forged' })).toBe(false);
});
