/*
 * Checks that an assignment step survives signing and parsing unchanged, and that events or
 * operations outside the rules are refused. Most cases start from one sound step by ann and change
 * a single thing, so a refusal can be traced to that change.
 */
import { expect, test } from 'vitest';
import { signEvent, type UnsignedEvent } from '../nostr/event.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { assignmentId, parseAssignmentEvent, signAssignmentEvent } from './assignment-event.ts';
import { ann, ben, create, DAY_ONE, ROOM } from './assignment-fixture.ts';
import { type AssignmentOperation, isAssignmentOperation } from './step.ts';

const request = 'request-0000000001';
const assignment = assignmentId(ann.pubkey, request);
/**
 * Has no device, which shows that the field is optional. The first step has no previous one, so
 * its assignment must come from its author and request.
 */
const begin = { v: 1, assignment, request, previous: null, operation: create } as const;

test('all devices give a step the same identifiers', async () => {
  const event = await signAssignmentEvent(ann, ROOM, Object.assign({ device: ann.device }, begin), DAY_ONE);
  // Pins the hash of protocol, creator and request. If that text changes, devices no longer agree
  // on which assignment a request belongs to.
  expect(assignment).toBe('a58d3a5304c6fce2b1d692388f4d9f4af38eddac4ab6922b1a5ced2a1436de52');
  expect(parseAssignmentEvent(event, ROOM)).toEqual({ ...begin, device: ann.device });
});

test('only an event that its author signed for this room is a step', () => {
  // Signs with ann's real key after the change is made, so the signature is valid and the refusal
  // must come from another check.
  const sign = (change: Partial<UnsignedEvent>, step: object = begin) => {
    const tags = [
      ['d', 'quendle/assignment/v1'],
      ['room', ROOM],
    ];
    const event = { kind: 1464, created_at: DAY_ONE, tags, content: JSON.stringify(step), ...change };
    return parseAssignmentEvent(signEvent(event, ann.secretKey), ROOM);
  };
  const tag = (name: string, value: string) => [name, value];
  const [protocol, room] = [tag('d', 'quendle/assignment/v1'), tag('room', ROOM)];
  expect(sign({})).toEqual(begin);
  // The padded content is still valid JSON but one byte over the limit of 16384. The last two
  // cases have a sound assignment id or need none, so the step itself is refused: a create cannot
  // follow another step, and an answer cannot be the first.
  const refused = [
    sign({ kind: 1460 }),
    sign({ tags: [room, protocol] }),
    sign({ tags: [protocol, room, tag('t', 'more')] }),
    sign({ tags: [protocol, tag('room', 'ab'.repeat(32))] }),
    sign({ content: JSON.stringify(begin).padEnd(16_385) }),
    sign({ content: 'no step' }),
    sign({}, { ...begin, more: 1 }),
    sign({}, { ...begin, assignment: assignmentId(ben.pubkey, request) }),
    sign({}, { ...begin, previous: assignment }),
    sign({}, { ...begin, operation: { op: 'answer', text: 'Yes' } }),
  ];
  expect(refused).toEqual(refused.map(() => null));
  // The date is changed after signing. No other check looks at it, so only the verification of the
  // event can refuse this one.
  const forged = signEvent(
    { kind: 1464, created_at: 1, tags: [protocol, room], content: JSON.stringify(begin) },
    ann.secretKey,
  );
  expect(parseAssignmentEvent({ ...forged, created_at: 2 }, ROOM)).toBeNull();
});

test('a step is not sent when the signer changes it or has another key', async () => {
  const other = localIdentity(ben.secretKey);
  // The first signer uses the right key but replaces the content. The second claims ann's key and
  // signs with ben's. Both must end in the same error, before an event is returned.
  const signers = [
    { pubkey: ann.pubkey, signEvent: (event: UnsignedEvent) => ann.signEvent({ ...event, content: '{}' }) },
    { pubkey: ann.pubkey, signEvent: other.signEvent },
  ];
  for (const signer of signers) {
    await expect(signAssignmentEvent(signer, ROOM, begin, DAY_ONE)).rejects.toThrow(
      'The signer changed or refused the assignment.',
    );
  }
});

test('each operation takes its own fields alone, within their limits', () => {
  const inputs = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, at) => [`input-${at}`, 'x']));
  // The flag says whether the operation is sound. Pairs such as 1000 and 1001 characters, or 8 and
  // 9 inputs, stand on either side of a limit. `toString` is a name that every plain object
  // inherits, so looking up an operation by name must not find it.
  const cases: readonly [boolean, object][] = [
    [true, create],
    [true, { ...create, objective: 'x'.repeat(1000) }],
    [false, { ...create, objective: 'x'.repeat(1001) }],
    [false, { ...create, objective: '   ' }],
    [true, { ...create, inputs: {} }],
    [true, { ...create, inputs: inputs(8) }],
    [false, { ...create, inputs: inputs(9) }],
    [false, { ...create, inputs: { '1st': 'x' } }],
    [false, { ...create, inputs: { First: 'x' } }],
    [false, { ...create, owner: ben.pubkey.toUpperCase() }],
    [false, { ...create, text: 'x' }],
    [false, { op: 'answer' }],
    [false, { op: 'stop', reason: 'Rain', purpose: 'pause' }],
    [false, { op: 'progress', executor: 'too-short', text: 'x', next: 'x' }],
    [false, { op: 'toString' }],
  ];
  // The cast is needed because many cases break the type on purpose.
  const found = cases.map(([, operation]) => isAssignmentOperation(operation as AssignmentOperation));
  expect(found).toEqual(cases.map(([isSound]) => isSound));
});
