import { expect, test } from 'vitest';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { signEvent, type UnsignedEvent } from '../nostr/event.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { assignmentId, assignmentPrompt, signAssignmentEvent } from './assignment-event.ts';

const personSk = new Uint8Array(32).fill(3, 31);
const person = publicKeyOf(personSk);
const roomId = 'ab'.repeat(32);
const step = { v: 1, request: 'request-0000000001' };

test('everybody gives an assignment the same identifier', () => {
  expect(assignmentId(person, step.request)).toBe('2fc3b25e0460d66daf90502fe6263d9f6c3bc6b12c1bb2cd1e0ed12ec3d55b3c');
});

test('a step goes out only as it was written', async () => {
  const read = ({ content }: { readonly content: string }) => (content ? step : null);
  const signing = { signer: localIdentity(personSk), roomId, step, now: 1_800_000_000, read };
  const event = await signAssignmentEvent(signing);
  expect(event).toMatchObject({ kind: 1464, created_at: signing.now, content: JSON.stringify(step), pubkey: person });
  expect(event.tags).toEqual([
    ['d', 'quendle/assignment/v1'],
    ['room', roomId],
  ]);

  const otherSk = new Uint8Array(32).fill(9);
  const signEvents = [
    async (unsigned: UnsignedEvent) => signEvent({ ...unsigned, content: '{}' }, personSk),
    async (unsigned: UnsignedEvent) => signEvent(unsigned, otherSk),
  ];
  const refusals = [
    ...signEvents.map((sign) => ({ ...signing, signer: { pubkey: person, signEvent: sign } })),
    { ...signing, read: () => null },
  ];
  for (const refusal of refusals) {
    await expect(signAssignmentEvent(refusal)).rejects.toThrow('The signer changed or refused the assignment.');
  }
});

test('asks for what only a person can decide', () => {
  const prompt = (status: string) => assignmentPrompt({ status, objective: 'Buy tea', question: 'Green?' });
  expect(['blocked', 'review', 'stopped', 'conflicted', 'running'].map(prompt)).toEqual([
    'Answer: Green?',
    'Review: Buy tea',
    'Choose the next owner: Buy tea',
    'Resolve conflicting updates: Buy tea',
    null,
  ]);
});
