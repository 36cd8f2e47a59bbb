import {
  authoriseDevice,
  type DeviceApproval,
  readPersonCredential,
} from '../../../lib/board/keys/authorise-device.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { PersonBoards } from '../boards/person-boards.ts';

type Needs = Pick<PersonBoards, 'database' | 'person' | 'device' | 'clock' | 'lock'>;

export const NOT_COMPLETED = 'This action did not complete. Check your signer and connection, then try again.';

/** Whether the person's signer has approved this device. */
export async function readApproval({ database, person, device, clock }: Needs): Promise<string> {
  const approval = await readPersonCredential(database, person.pubkey, device, nowSeconds(clock));
  if (!approval) return 'This device needs approval from your signer.';
  return approval.renewalDue ? 'Device approval is due for renewal.' : 'Device approval is current.';
}

/** Asks the signer, unless the approval still lasts for more than a week. Gives nothing when the person has gone meanwhile. */
export const renewApproval = ({ database, person, clock, lock }: Needs): Promise<DeviceApproval | undefined> =>
  runAttempt(person, (attempt) => authoriseDevice(attempt, { database, person, clock, lock, renew: true }));
