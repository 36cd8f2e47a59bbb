import type { EnrolmentStatus } from '../../../lib/mls/custody/enrolment.ts';
import type { ConfirmedState } from '../../../lib/mls/custody/types.ts';
import type { SigningScope } from '../../../lib/mls/vault/vault-record.ts';
import type { VaultRefusal } from '../../../lib/mls/vault/vault-result.ts';
import type { MlsAccountView } from './account.ts';

/** What the dialog about the keys of private groups says. */

export const TITLES = {
  admin2: 'Private groups · device and restore protection',
  preview: 'MLS restore protection',
} as const;

export const INTRODUCTIONS = {
  admin2:
    'Prepare protected local device custody and a private witness before using Private invitations. This candidate retains manual enrolment and one exact paired home box. Device replacement does not inherit group membership or admin roles; state loss requires fresh rejoin.',
  preview:
    'Development preview. This prepares restore protection for this account. Browser MLS rooms are not available yet.',
} as const;

const STATES: Readonly<Record<EnrolmentStatus['state'], string>> = {
  empty: 'No MLS installation is prepared for this account.',
  prepared: 'Installation prepared locally. Pair a witness to continue.',
  paired: 'Witness paired. Prepare the enrolment command for its keeper.',
  genesis: 'Enrolment prepared and saved locally. Check the witness after the keeper enrols it.',
  fenced: 'This installation is fenced. Use recovery below; it cannot resume MLS operations.',
};

const CONFIRMED = 'The witness confirmed this stored state just now. Every MLS change still needs a fresh check.';

/** The device and requests about lost ones are only shown when the witness confirms them. */
export const isConfirmed = ({ check, vault, revocations }: MlsAccountView): boolean =>
  check?.state === 'active' || vault?.ok === true || revocations?.state === 'active';

/** How things stand, in a few words and what follows from them. */
export function standing(view: MlsAccountView): readonly [title: string, line: string] {
  const text = isConfirmed(view) ? CONFIRMED : STATES[view.enrolment.state];
  const end = text.indexOf('. ') + 1 || text.length;
  return [text.slice(0, end), text.slice(end + 1)];
}

/** What the last check has shown. Empty when that stands above already. */
export function checkMessage(view: MlsAccountView): string {
  const { enrolment, check, vault } = view;
  if (isConfirmed(view)) return '';
  if (vault && !vault.ok) return refusalText(vault.refusal);
  if (!check) {
    return enrolment.state === 'genesis' ? 'Local state shown. Use Check witness now for a fresh confirmation.' : '';
  }
  return check.state === 'active' ? '' : unconfirmedMessage(check, enrolment);
}

function unconfirmedMessage(
  check: Exclude<ConfirmedState<unknown>, { readonly state: 'active' }>,
  enrolment: EnrolmentStatus,
): string {
  if (check.state === 'fenced') {
    if (check.retiring) {
      return 'A retirement duty remains. Keep this installation until a fresh witness check finishes it; Clear removes message keys while retaining that duty.';
    }
    return enrolment.state === 'fenced' && enrolment.subject
      ? 'This installation remains fenced. The keeper must retire its exact subject before replacement.'
      : 'Local state cannot be verified. Restore its sealed record before attempting replacement.';
  }
  if (check.reason === 'not-enrolled') return 'No enrolled installation is available. Prepare one explicitly.';
  return check.refused
    ? 'The witness refused this subject or writer. Ask the keeper to check the registration; no replacement was created.'
    : 'The witness could not confirm the state. It remains held; retry when the witness is available.';
}

const REFUSALS: Partial<Record<VaultRefusal, string>> = {
  'witness-pending':
    'The witness has not confirmed this action. Check the MLS device again when it is available; a pending change may already be saved.',
  'restore-fenced':
    'Saved MLS state could not be verified. Recheck this installation and any legacy source before recovery; no replacement was created.',
  stale: 'The account, mode or device changed. Reopen these settings.',
  denied: 'The signer or consent request was declined.',
  unauthorised:
    'No eligible device or signer was available for this action. Check the saved device; no fallback was used.',
};

export const refusalText = (refusal: VaultRefusal): string =>
  REFUSALS[refusal] ?? `The MLS action was refused (${refusal}). Check the device before retrying.`;

export const METHODS: Readonly<Record<SigningScope['method'], string>> = {
  'signLeafBindingV1/1': 'MLS leaf binding',
  'signBoxRequestV1/1': 'Box authentication',
};

/** The full text of a permission. */
const scopeText = ({ principal, persona, device, homeBox, method }: SigningScope): string =>
  `App: ${principal}
Account: ${persona}
Device: ${device}
Yarnel: ${homeBox}
Permission: ${
    method === 'signBoxRequestV1/1'
      ? 'Authenticate contracted MLS requests to this box'
      : 'Sign MLS leaf bindings for this box'
  }

Approval is saved with the witness and can be withdrawn here.`;

type Question = {
  readonly title: string;
  readonly message: string;
  readonly confirmLabel: string;
  readonly danger: boolean;
};

const asked = (title: string, message: string, danger = false): Question => ({
  title,
  message,
  confirmLabel: danger ? 'Confirm' : 'Continue',
  danger,
});

const LEAVES_GROUPS =
  'This device then leaves all private groups. An admin of each group has to invite it again, so first make another device an admin where this one is the only admin.';

/** What is asked before something is done. */
export const QUESTIONS = {
  newDevice: asked(
    'Create new MLS device',
    'Create a new MLS device with a 30-day credential signed by this account. Any existing legacy vault is retained without migration.',
  ),
  migrateDevice: asked(
    'Migrate existing preview device',
    'Move the existing preview device into this witnessed installation. Its old vault will be frozen and retained. A missing legacy device will refuse; it will not create a replacement.',
  ),
  renewDevice: asked(
    'Renew device credential',
    'This device’s credential ends soon, or is not valid at this time. Renew it for up to 30 days, signed by this account. The device and its permissions stay.',
  ),
  replaceDevice: (device: string) =>
    asked(
      'Replace MLS device',
      `Retire device ${device} and create a new device with a 30-day credential. Its old signing permissions will not transfer.

${LEAVES_GROUPS}`,
      true,
    ),
  revokeDevice: (credentialId: string) =>
    asked(
      'Revoke device credential',
      `Revoke this credential: ${credentialId}. This device will no longer sign MLS requests.

${LEAVES_GROUPS}`,
      true,
    ),
  allow: (scope: SigningScope) => asked('Allow MLS signing?', scopeText(scope)),
  withdraw: (scope: SigningScope) => asked('Withdraw permission', scopeText(scope), true),
  clear: {
    title: 'Clear this account’s MLS keys?',
    message: `This destroys local MLS messages and keys for this installation. It cannot be undone. The keeper may need to retire its subject on Yarnel before you can prepare a replacement.

${LEAVES_GROUPS}`,
    confirmLabel: 'Clear MLS keys',
    danger: true,
  },
  retired: (subject: string): Question => ({
    title: 'Confirm keeper retirement?',
    message: `Confirm only if the keeper retired this exact subject on Yarnel:
${subject}

This permits a fresh local installation when no retirement duty remains.`,
    confirmLabel: 'Confirm retirement',
    danger: false,
  }),
} as const;
