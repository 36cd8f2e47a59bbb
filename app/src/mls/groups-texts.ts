import type { Seconds } from '../../../lib/flow/clock.ts';
import type { GroupMember, Phase } from '../../../lib/mls/engine/types.ts';
import type { AdminInvitationContext } from '../../../lib/mls/formats/invitation-context.ts';
import type { PackageRegistrationRequest } from '../../../lib/mls/formats/package-registration.ts';
import type { RoomView } from '../../../lib/mls/rooms/read.ts';
import type { BoxResult, RoomRefusal } from '../../../lib/mls/rooms/types.ts';
import type { SigningScope } from '../../../lib/mls/vault/vault-record.ts';
import type { RendezvousReceipt } from '../../../lib/storage/rendezvous-vault.ts';
import { refusalText } from './settings-texts.ts';

/** What the dialog about private groups says. */

export const NOTE =
  'Admin2 product candidate. Uses exact qualification-only native assets; this is not a supported public release. Private invitations use named device admins. Explicit preparation, private pairing and manual delivery are required.';
export const PRIVATELY =
  'Use an authenticated private conversation with the intended person. Paste, QR scanning and node authentication alone do not authenticate the inviter. Keep these private bytes out of links, public tags, directories and relays. Package registration requires separate node permission. This candidate uses one exact paired home box. Local state loss, import or clone requires fresh rejoin; only a trusted local restart can resume.';
export const ADMINS =
  'Admin roles belong to one current device leaf. Other devices and replacement devices need their own role. Ordinary members can send messages and update their own device. Only current admin devices can invite, remove or change roles. The last admin cannot be removed or demoted.';
/** Below the members of a group with one admin. */
export const ONE_ADMIN =
  'Only one device of this group is an admin. If it is lost, or away for weeks, nobody can ever invite or remove anybody again. It can make another device an admin.';

export const TOLD = {
  opened: 'Choose an explicit action. Opening this panel starts no connection.',
  working: 'Checking…',
  busy: 'Something else is still being done. Try again when it has ended.',
  interrupted:
    'This workflow was interrupted. Any saved state remains retained; check saved rooms before creating another room.',
  unconfirmed: 'This action could not be confirmed.',
  signedOut: 'Sign in first',
  paired: 'Room connection paired.',
  details: 'Give these four keys to whoever invites you, in an authenticated private conversation.',
  registered:
    'The package is registered. Return only the signed receipt through the authenticated private conversation.',
  rooms: 'Saved rooms checked with the current witness. Select a room and its route for an explicit manual round.',
  provisioned:
    'The actual encrypted Skorl child was installed. Keep the account and foreground current for the bounded room ceremony.',
} as const;

/** Why something was not done, or is not known to be. */
export const HOLDS = {
  noRoute: 'Choose an exact saved route in the experimental development preview.',
  noRoom: 'The selected saved room is absent. Check saved rooms again.',
  noDevice: 'Enrol a current MLS device in witness settings first.',
  noChild: 'Provision this browser’s rendezvous child through Skorl or its retained bunker ceremony first.',
  noSkorl: 'Reconnect this account through a supporting Skorl extension.',
  noInviter: 'Select the expected inviter through your authenticated private contact or OOB source first.',
  noNodeTime: 'The node clock could not be authenticated for package registration.',
  noReceipt:
    'The node did not return the required signed registration receipt. No member Add is authorised by this result.',
  newGroup: 'Choose a saved route, a room name and a lifetime between one hour and thirty days.',
  days: 'Choose a binding lifetime between one and thirty days.',
  hours:
    'Choose two to 168 hours. Joining needs more than one hour remaining, and expiry must fit the inviter’s current room binding.',
  lifetime:
    'The current credential does not cover the selected room lifetime. Choose a shorter lifetime covered by its expiry in witness settings.',
  creationUnconfirmed:
    'Room creation could not be confirmed. Any saved room or outbox remains retained; check saved rooms before another creation.',
  homeUnconfirmed:
    'The room may be saved, but its Yarnel installation could not be reconfirmed. Do not recreate it; check saved rooms.',
  round: 'Choose one saved room and its paired route.',
  otherHome: 'Select the saved room’s exact home-box route. Delivery across different boxes remains held.',
  roundUnconfirmed:
    'The round could not be confirmed. Check the saved room before another explicit round; uncertain records remain retained.',
  otherChild: 'The selected saved experimental room, route or rendezvous child changed.',
  otherInvitation: 'The invitation differs from the trusted inviter, intended account or selected Yarnel installation.',
  otherGuest: 'This invitation targets a different enrolled device or rendezvous child.',
  otherPackage: 'The private request differs from the independently selected paired node or current installation.',
  guest: 'Enter the four exact keys that the intended person gave you.',
  text: 'Write a message of at most 4096 characters.',
  cancelled: 'Nothing was changed.',
  tooLong: 'Private bytes exceed the bounded ceremony size.',
  notBase64: 'Paste the exact base64 bytes exchanged privately.',
  unconfirmed: 'The witness could not confirm this action. Any saved state remains retained; check saved rooms.',
} as const;

const REFUSALS: Partial<Record<RoomRefusal, string>> = {
  'stale-rendezvous': HOLDS.noChild,
  'stale-device': 'The saved room belongs to a different MLS device or credential.',
  'not-joined': 'This join is still pending. Run a manual round once the inviter’s change has been delivered.',
  'update-required':
    'This device’s place in the group has run out. Choose Sign required Update, then run a manual round.',
  'admin-required': 'Only current admin devices can do this.',
  'compromised-removal':
    'Somebody else may have a device of this group. Nothing is written here before its removal has ended.',
  'last-admin': 'The last admin cannot be removed or demoted.',
  'stale-admin-policy': 'Read this room’s current device roles before changing them.',
  'response-must-be-recorded-first': 'Record the exact response with the witness first.',
  'invitation-absent': 'There is no invitation of this room that is still good.',
  'local-state-loss': 'This browser does not keep what private groups need. Nothing was saved.',
  'room-limit': 'This browser holds as many private groups as it can.',
};

export function refusedReason(reason: RoomRefusal): string {
  const known = REFUSALS[reason];
  if (known) return known;
  return VAULT_REFUSALS.includes(reason)
    ? refusalText(reason as Parameters<typeof refusalText>[0])
    : `Refused: ${reason}.`;
}

const VAULT_REFUSALS: readonly string[] = [
  'stale',
  'unauthorised',
  'expired',
  'revoked',
  'denied',
  'busy',
  'restore-fenced',
  'witness-pending',
];

/** Why the home server did not say who it is. */
export function nodeHold(answer: Exclude<BoxResult<never>, { readonly state: 'ok' }>): string {
  switch (answer.state) {
    case 'unavailable':
      return 'The selected Yarnel could not be reached or its authentication did not finish. Check its connection and retry after the current operation has settled.';
    case 'malformed':
      return 'The selected Yarnel returned an unsupported MLS capability reply. Check its supported version before continuing.';
    case 'refused':
      return 'The selected Yarnel refused authenticated MLS access. Review the node permission with its keeper before continuing.';
    case 'not-signed':
      return answer.reason === 'denied'
        ? 'The selected Yarnel authentication permission was not approved. Review the exact node and device permission before continuing.'
        : 'The protected signing state could not authorise this Yarnel authentication request. Reopen witness settings and check its current state before continuing.';
  }
}

/** Above a group that may have become two. `unheard`: the members from whom nothing has come since. */
export function splitText(author: string, unheard: readonly string[], hasOtherAdmin: boolean): string {
  const named = unheard.slice(0, MOST_NAMED).join(', ');
  const names = unheard.length > MOST_NAMED ? `${named} and ${unheard.length - MOST_NAMED} more` : named;
  return `Some members may have followed a change by ${author} that this device has not. Not heard since: ${names}. If they don’t hear you, ${
    hasOtherAdmin
      ? 'ask an admin to remove this device and to invite it again.'
      : 'remove them and invite them again: no other device is an admin.'
  }`;
}

const MOST_NAMED = 3;

/** Beside a member whom this device has added too late. */
export const MISSED =
  'Has not come in: the invitation had run out. To let this member in, remove them and invite them again.';

type PhaseFacts = Pick<RoomView, 'phase' | 'isInvitationOver' | 'hasOtherAdmin'>;

/** Empty for a group that goes on. */
export function phaseText({ phase, isInvitationOver, hasOtherAdmin }: PhaseFacts): string {
  switch (phase.type) {
    case 'Active':
      return '';
    case 'PendingJoin':
      return isInvitationOver ? INVITATION_OVER : PENDING_JOIN;
    case 'Removed':
      return 'This device is no longer in the group.';
    case 'NeedsRecovery':
      if (phase.reason === 'Installation') return OTHER_INSTALLATION;
      return `${STOPPED[phase.reason]} ${hasOtherAdmin ? INVITED_AGAIN : NEW_GROUP}`;
  }
}

const PENDING_JOIN =
  'This join is still pending. Run a manual round once the inviter has run one. If the invitation runs out before that, ask for another invitation.';
/** The inviter's change may have come in time, and wait for a round of this device. */
const INVITATION_OVER =
  'The invitation has run out. If a manual round doesn’t bring this device into the group, ask for another invitation.';

const INVITED_AGAIN = 'To go on, ask an admin to remove this device from the group and to invite it again.';
const NEW_GROUP = 'No other device is an admin, so nobody can let this one in again. To go on, create a new group.';
const OTHER_INSTALLATION =
  'The home server was set up anew, and no longer has this group. Ask its keeper to restore the earlier installation, or create a new group.';
const COPIED = 'This group was copied or restored from another place, so its keys can’t be used here.';

type Stopped = Extract<Phase, { readonly type: 'NeedsRecovery' }>['reason'];

const STOPPED: Readonly<Record<Exclude<Stopped, 'Installation'>, string>> = {
  Gap: 'This device has missed a change of the group, which the home server no longer has.',
  DetectedImport: COPIED,
  DetectedClone: COPIED,
  DetectedStateLoss:
    'This browser has lost the mark by which it knows that it alone has the keys of this group, so they can’t be used any more.',
};

type RoundCounts = {
  readonly delivered: number;
  readonly processed: number;
  readonly held: number;
  readonly leafHeld: number;
  readonly stalled: boolean;
  readonly limited: boolean;
};

export const roundText = ({ delivered, processed, held, leafHeld, stalled, limited }: RoundCounts): string =>
  [
    `Bounded round finished: ${delivered} witnessed outbox record(s) resolved, ${processed} incoming record(s) processed; ${held + leafHeld} held.`,
    stalled && 'The round stalled; uncertain records remain retained.',
    limited && 'The node limited requests.',
    'No further round will run automatically.',
  ]
    .filter(Boolean)
    .join(' ');

export const createdText = (session: string): string =>
  `Room ${session.slice(0, 12)}… saved locally with its witness and installation confirmed. Check saved rooms before a manual round.`;

export const childText = ({ device, rendezvousPubkey, index, expiresAt }: RendezvousReceipt): string =>
  `Public target: ${device}
Rendezvous: ${rendezvousPubkey}
Index: ${index}
Handoff acceptance deadline: ${timeText(expiresAt)}`;

export const removalQuestion = ({ identity, device }: Pick<GroupMember, 'identity' | 'device'>) => ({
  title: 'Remove from this group?',
  message: `Account: ${identity}
Device: ${device}

It reads nothing that is written after the next manual round. To come back it needs another invitation.`,
  confirmLabel: 'Remove',
  danger: true,
});

export const savedText = (session: string): string =>
  `Private invitation action saved for session ${session}. Check saved rooms; delivery requires explicit manual rounds.`;

/** A question before something is signed or registered: what it is, whom it concerns, and what follows from it. */
export type ConsentQuestion = {
  readonly title: string;
  readonly facts: readonly (readonly [name: string, value: string])[];
  readonly note: string;
};

export const scopeQuestion = ({ principal, persona, device, homeBox, method }: SigningScope): ConsentQuestion => ({
  title:
    method === 'signBoxRequestV1/1'
      ? 'Authenticate contracted MLS requests to this box'
      : 'Sign MLS leaf bindings for this box',
  facts: [
    ['App', principal],
    ['Account', persona],
    ['Device', device],
    ['Yarnel', homeBox],
  ],
  note: 'Approval is saved with the witness. Withdraw it in MLS witness settings.',
});

type InvitationQuestion = {
  readonly purpose: 'accept' | 'issue';
  readonly principal: string;
  readonly context: AdminInvitationContext;
};

export const invitationQuestion = ({ purpose, principal, context }: InvitationQuestion): ConsentQuestion => ({
  title:
    purpose === 'accept'
      ? 'Accept this invitation from the independently selected trusted inviter?'
      : 'Sign this experimental invitation once?',
  facts: [
    ['App', principal],
    ['Inviter', context.inviterPersona],
    ['Inviter’s device', context.inviterDevice],
    ['Inviter’s rendezvous key', context.inviterRz],
    ['Guest', context.joinerPersona],
    ['Guest’s device', context.joinerDevice],
    ['Guest’s rendezvous key', context.joinerRz],
    ['Guest’s Yarnel', context.joinerHome],
    ['Group', context.groupId],
    ['Group’s Yarnel', context.groupHome],
    ['Its installation', context.groupInstallation],
    ['Admins', context.adminSetCommitment],
    ['Invitation', context.invitationId],
    ['Good until', timeText(context.expiresAt)],
  ],
  note: 'Exchange privately with the intended person. This authorizes no storage grant. Only designated admin devices can invite, remove members or change roles. Each role applies to one device leaf. This invitation pins the complete admin policy shown above.',
});

export const registrationQuestion = (persona: string, request: PackageRegistrationRequest): ConsentQuestion => ({
  title: 'Register this private Welcome package using your independently existing node keeper permission?',
  facts: [
    ['Account', persona],
    ['Yarnel', request.node],
    ['Its installation', request.installation],
    ['Package', request.packageId],
    ['Mailbox', request.welcomeMailbox],
    ['Good until', timeText(request.expiresAt)],
  ],
  note: 'This grants no MLS membership or new storage rights and does not promise continuing retention. Return only the signed receipt through the authenticated private conversation.',
});

export const timeText = (seconds: Seconds): string => new Date(seconds * 1000).toISOString();
