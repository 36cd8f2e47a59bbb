/*
 * Supplies fixed people, a room and a signer of step histories for tests of assignments. Keys come
 * from small seeds and times from a fixed day, so ids that are derived from them are the same in
 * each run.
 */
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { assignmentId, signAssignmentEvent } from './assignment-event.ts';
import type { KnownStep } from './fold.ts';
import type { AssignmentOperation, AssignmentStep } from './step.ts';

export const ROOM = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
/** 2026-01-01. */
export const DAY_ONE = 1_767_225_600;
export const executor = 'executor-0000000001';

const keyOf = (seed: number) => new Uint8Array(32).fill(seed);
/**
 * The device takes the next seed, so the seeds of two people must be at least two apart. Otherwise
 * the device of one has the public key of the other.
 */
export const person = (seed: number) =>
  Object.assign(localIdentity(keyOf(seed)), { secretKey: keyOf(seed), device: publicKeyOf(keyOf(seed + 1)) });
export const ann = person(1);
export const ben = person(5);
export const eve = person(7);

export const create = {
  op: 'create',
  objective: 'Sow the beans',
  criteria: 'Two rows',
  owner: ben.pubkey,
} as const;

/** Signs the steps of one assignment, each with a request of its own. The requests are numbered from `count` on. */
export function createHistory(creator = ann, count = 0) {
  const nameOf = (number: number) => `request-${String(number).padStart(10, '0')}`;
  // Uses `count + 1` because `sign` raises the count before it names a request. The first step
  // must therefore come from the creator with `after` null, or its assignment id does not fit and
  // signing throws.
  const assignment = assignmentId(creator.pubkey, nameOf(count + 1));
  return async function sign(
    by: ReturnType<typeof person>,
    operation: AssignmentOperation,
    after: KnownStep | null,
    {
      seconds = 0,
      isLate = false,
      heardAt = 0,
    }: Partial<Pick<KnownStep, 'isLate' | 'heardAt'>> & { seconds?: number } = {},
  ): Promise<KnownStep> {
    // Raised before the first await, so calls that overlap still get different requests.
    count += 1;
    const previous = after?.event.id ?? null;
    const request = nameOf(count);
    const step: AssignmentStep = { v: 1, assignment, request, previous, device: by.device, operation };
    // `isLate` and `heardAt` are not part of the signed event. They only go along with it in the
    // result.
    return { event: await signAssignmentEvent(by, ROOM, step, DAY_ONE + seconds), step, isLate, heardAt };
  };
}
