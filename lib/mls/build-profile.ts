/** What the page was built with. What was not set is absent or empty. */
export type BuildSettings = {
  readonly [name in 'MLS_INVITATION_PROFILE' | 'ACCOUNT_NETWORK_DEFAULT' | (typeof SWITCHES)[number]]?:
    | string
    | undefined;
};

/** How people get into private groups. In a "disabled" build there is no way in. */
type InvitationProfile = 'disabled' | 'admin2';

/** How a private group is made. */
type RoomOptions = {
  readonly experimentalInvitation?: boolean;
  readonly experimentalAdminInvitation?: boolean;
};

/** What a private group's record says of how people get in. */
type RoomProfile = { readonly profile?: 'Invitation1' | 'InvitationAdmins2'; readonly invitation?: object };

/** The switches by which parts of private groups can be tried out. */
const SWITCHES = [
  'BROWSER_MLS_PREVIEW',
  'BROWSER_MLS_INVITATION_PREVIEW',
  'BROWSER_MLS_ADMIN_INVITATION_PREVIEW',
  'MIXED_INVITATION_LAB',
] as const;

/** Throws for settings that contradict each other. */
export function buildInvitationProfile(settings: BuildSettings): InvitationProfile {
  const { MLS_INVITATION_PROFILE: profile, ACCOUNT_NETWORK_DEFAULT: network } = settings;
  if (!profile || profile === 'disabled') return 'disabled';
  if (profile !== 'admin2') throw new Error('MLS_INVITATION_PROFILE must be disabled or admin2');
  if (network !== 'private-invitations') {
    throw new Error('Admin2 requires ACCOUNT_NETWORK_DEFAULT=private-invitations');
  }
  const mixed = SWITCHES.find((name) => settings[name] && settings[name] !== 'false');
  if (mixed) throw new Error(`Admin2 product candidate cannot mix with ${mixed}`);
  return profile;
}

/** The profile of this very build. */
const ownProfile = (): InvitationProfile =>
  buildInvitationProfile({
    MLS_INVITATION_PROFILE: import.meta.env.MLS_INVITATION_PROFILE,
    ACCOUNT_NETWORK_DEFAULT: import.meta.env.ACCOUNT_NETWORK_DEFAULT,
    BROWSER_MLS_PREVIEW: import.meta.env.BROWSER_MLS_PREVIEW,
    BROWSER_MLS_INVITATION_PREVIEW: import.meta.env.BROWSER_MLS_INVITATION_PREVIEW,
    BROWSER_MLS_ADMIN_INVITATION_PREVIEW: import.meta.env.BROWSER_MLS_ADMIN_INVITATION_PREVIEW,
    MIXED_INVITATION_LAB: import.meta.env.MIXED_INVITATION_LAB,
  });

export const isAdmin2Build = (): boolean => ownProfile() === 'admin2';

/** The options with which this build makes a new group. */
export function withInvitationProfile(options: RoomOptions, profile = ownProfile()): RoomOptions {
  if (profile === 'disabled') return { ...options };
  if (options.experimentalInvitation) throw new Error('Admin2 candidate refuses legacy invitation creation');
  return { ...options, experimentalInvitation: false, experimentalAdminInvitation: true };
}

/** Whether this build may open a group: one of another kind of build follows other rules. */
export const profileMatchesBuild = ({ profile, invitation }: RoomProfile, own = ownProfile()): boolean =>
  own === 'admin2'
    ? profile === 'InvitationAdmins2' && invitation !== undefined
    : profile !== 'InvitationAdmins2' && invitation === undefined;
