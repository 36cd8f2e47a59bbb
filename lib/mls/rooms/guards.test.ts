import { expect, test } from 'vitest';
import type { AdminRoles, GroupMember } from '../engine/types.ts';
import { nextAdminLeafIds } from './guards.ts';

const [ANN, BEN, CEM, DAN] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [string, string, string, string];
const SEEN = '1'.repeat(64);

const memberOf = (leafId: string): GroupMember => {
  const pending = leafId === DAN;
  return { leafId, identity: ANN, device: leafId, homeBox: SEEN, bindingExpiresAt: 1, own: leafId === BEN, pending };
};
const members = [ANN, BEN, CEM, DAN].map(memberOf);

/** The roles in the group, as Ben’s device sees them. */
const rolesOf = (...adminLeafIds: string[]): AdminRoles => ({
  version: 1,
  profile: 'InvitationAdmins2',
  policy: 'designated-leaf-admins/1',
  epoch: 3n,
  adminSetCommitment: SEEN,
  adminLeafIds,
  ownLeafId: BEN,
  ownIsAdmin: adminLeafIds.includes(BEN),
});

test('admins make and unmake admins, and one always stays', () => {
  expect(nextAdminLeafIds(rolesOf(BEN, CEM), members, ANN, true, SEEN)).toEqual([ANN, BEN, CEM]);
  expect(nextAdminLeafIds(rolesOf(BEN, CEM), members, BEN, false, SEEN)).toEqual([CEM]);
  const cases = [
    ['admin-required', rolesOf(ANN), CEM, true, ANN],
    ['stale-admin-policy', rolesOf(BEN), DAN, true, ANN],
    ['not-current-member', rolesOf(BEN), DAN, true, SEEN],
    ['not-current-member', rolesOf(BEN), SEEN, true, SEEN],
    ['unchanged-role', rolesOf(BEN), BEN, true, SEEN],
    ['unchanged-role', rolesOf(BEN), CEM, false, SEEN],
    ['last-admin', rolesOf(BEN), BEN, false, SEEN],
  ] as const;
  for (const [reason, roles, leafId, makeAdmin, expected] of cases) {
    expect(() => nextAdminLeafIds(roles, members, leafId, makeAdmin, expected), reason).toThrow(reason);
  }
});
