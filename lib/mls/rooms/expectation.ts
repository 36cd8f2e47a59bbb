import { isHexKey } from '../../check.ts';
import { pending } from '../custody/witnessed-coordinator.ts';
import type { OpenRoom } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import type { StepExpectation } from './types.ts';

/** Whether a group is as the round has seen it, and at the home server to which the round speaks. */
export function mustBeExpected({ session, record }: OpenRoom, expected: StepExpectation): void {
  if (session.generation !== expected.generation) throw pending('stale');
  const isHome = record.binding.homeBox === expected.homeBox && isHexKey(expected.installation);
  mustHold(isHome, 'wrong-box');
}
