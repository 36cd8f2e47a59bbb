/*
 * Checks, with recorded Welcomes, whom a guest lets bring it into a group: the sender must be both
 * the device that invited it and an admin. A refusal shows as null, not as an error.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { joinWithWelcome } from './join.ts';
import { leavesOf } from './leaf.ts';
import { readVector } from './welcome-fixture.ts';

// The last number is the leaf place of the inviter that the guest expects. At place 4 it did not
// send the Welcome; at place 5 it did, but is no admin.
test.each([
  ['the admin who has sent it', true, 'withOldKeys', 0],
  ['a member who has not', false, 'withOldKeys', 4],
  ['an admin, but another member has sent it', false, 'withNewKeys', 0],
  ['a member who has sent it, and is no admin', false, 'withNewKeys', 5],
] as const)('a Welcome counts for a guest of %s: %s', async (_, isInvited, name, inviter) => {
  const { keyPackage, keys, welcome, join } = readVector(name);
  const { groupContext, ratchetTree } = await join(welcome);
  const groupId = toHex(groupContext.groupId);
  const inviterDevice = leavesOf(ratchetTree).get(inviter)?.device ?? '';
  const joining = { keyPackage, keys, inviterDevice, welcomeMailbox: '', response: new Uint8Array() };
  const names = { id: '', ownLeafId: '', homeBox: '', installation: '', isElsewhere: false };

  const joined = await joinWithWelcome({ ...names, groupId, joining, group: null }, joining, welcome);
  expect(joined?.group?.state.groupContext.groupId).toEqual(isInvited ? groupContext.groupId : undefined);
  expect(await joinWithWelcome({ ...names, groupId: '', joining, group: null }, joining, welcome)).toBeNull();
});
