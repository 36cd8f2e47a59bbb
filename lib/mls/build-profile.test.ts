/*
 * Pins which settings a build accepts, and which private groups a build of either profile may open
 * or make. The second test hands the profile in, except to isAdmin2Build, which reads the settings
 * of the running build.
 */
import { expect, test } from 'vitest';
import {
  type BuildSettings,
  buildInvitationProfile,
  isAdmin2Build,
  profileMatchesBuild,
  withInvitationProfile,
} from './build-profile.ts';

const ADMIN2 = { MLS_INVITATION_PROFILE: 'admin2', ACCOUNT_NETWORK_DEFAULT: 'private-invitations' };

// A switch that is empty or "false" counts as off, and one that is on does no harm while the
// profile is disabled.
test.each<[string, BuildSettings]>([
  ['disabled', {}],
  ['disabled', { MLS_INVITATION_PROFILE: '', BROWSER_MLS_PREVIEW: 'true' }],
  ['admin2', ADMIN2],
  ['admin2', { ...ADMIN2, BROWSER_MLS_PREVIEW: 'false', MIXED_INVITATION_LAB: '' }],
  ['MLS_INVITATION_PROFILE must be disabled or admin2', { MLS_INVITATION_PROFILE: 'admin' }],
  ['Admin2 requires ACCOUNT_NETWORK_DEFAULT=private-invitations', { MLS_INVITATION_PROFILE: 'admin2' }],
  ['Admin2 product candidate cannot mix with BROWSER_MLS_PREVIEW', { ...ADMIN2, BROWSER_MLS_PREVIEW: 'true' }],
])('%s: %j', (expected, settings) => {
  let profile: string;
  try {
    // The returned profile and the thrown message end in one variable, so the first column can
    // hold either.
    profile = buildInvitationProfile(settings);
  } catch (error) {
    profile = (error as Error).message;
  }
  expect(profile).toBe(expected);
});

test('a group opens only in a build of its own kind', () => {
  expect(isAdmin2Build()).toBe(false);
  const [plain, named] = [{}, { profile: 'InvitationAdmins2', invitation: {} }] as const;
  expect([plain, named].map((room) => profileMatchesBuild(room, 'disabled'))).toEqual([true, false]);
  expect([plain, named].map((room) => profileMatchesBuild(room, 'admin2'))).toEqual([false, true]);
  // An invitation alone is not enough for admin2: the record must also name InvitationAdmins2.
  expect(profileMatchesBuild({ profile: 'Invitation1', invitation: {} }, 'admin2')).toBe(false);

  expect(withInvitationProfile({ experimentalInvitation: true }, 'disabled')).toEqual({ experimentalInvitation: true });
  const made = { experimentalInvitation: false, experimentalAdminInvitation: true };
  expect(withInvitationProfile({}, 'admin2')).toEqual(made);
  // The option that a disabled build copies through makes admin2 throw; it is not silently
  // overwritten with false.
  expect(() => withInvitationProfile({ experimentalInvitation: true }, 'admin2')).toThrow('refuses legacy invitation');
});
