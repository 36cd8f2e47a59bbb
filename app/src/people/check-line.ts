import type { VerificationStatus } from '../../../lib/room/wire/safety-words.ts';
import { formatDate } from '../../../lib/ui/dates.ts';
import type { CheckRecord } from '../signer-contacts/projection.ts';
import type { SignerContact, SignerContactsView } from '../signer-contacts/view.ts';

/** The text of a chip that says whether a person's key was checked. `title` tells the whole of it. */
export type CheckLabel = {
  readonly status: VerificationStatus['status'];
  readonly label: string;
  readonly title: string;
};

export type CheckNeeds = {
  readonly contacts: Pick<SignerContactsView, 'status' | 'blocked'>;
  /** What the signer application says of them. */
  readonly contact: SignerContact | null;
  readonly pubkey: string;
  /** The result of comparing words on this device. */
  readonly here: VerificationStatus;
};

const METHODS: Readonly<Record<CheckRecord['method'], string>> = {
  words: 'word comparison',
  'in-person': 'in-person check',
  nip05: 'NIP-05 check',
  'app-attested': 'app attestation',
};

const NO_RIGHTS = 'This does not grant room access or change their tier.';

export function contactVerificationLabel({ contacts, contact, pubkey, here }: CheckNeeds): CheckLabel {
  if (contacts.status === 'unavailable' || contacts.blocked.has(pubkey)) {
    return { status: 'unknown', label: 'check unavailable', title: 'This contact cannot currently be checked.' };
  }
  const shared = contacts.status === 'ready' ? contact : null;
  const newest = shared?.checks.toSorted((a, b) => b.checkedAt - a.checkedAt)[0];
  if (newest) {
    const title = `Obrin shared a ${METHODS[newest.method]} dated ${formatDate(newest.checkedAt / 1000)}. ${NO_RIGHTS}`;
    return { status: 'verified', label: 'Obrin check', title };
  }
  if (shared?.verification === 'proven' || shared?.verification === 'mutual') {
    const title = `Obrin shared a ${shared.verification} identity check. No dated check record was shared. ${NO_RIGHTS}`;
    return { status: 'verified', label: 'Obrin checked', title };
  }
  if (here.status === 'verified') {
    const title = `You compared words for this key on this device on ${formatDate(here.verifiedAt)}. This local observation has not been sent to Obrin.`;
    return { status: 'verified', label: 'checked here', title };
  }
  if (here.status === 'key-changed') {
    const title =
      'You previously checked a different key using this name on this device. Compare words and recognise the person before trusting this key.';
    return { status: 'key-changed', label: 'code changed', title };
  }
  return {
    status: 'unknown',
    label: 'not checked',
    title: 'No check is available for this key. Open to compare words.',
  };
}

/** The line below "Check words together". */
export function contactCheckLine(needs: CheckNeeds): Pick<CheckLabel, 'status'> & { readonly line: string } {
  const { status, label } = contactVerificationLabel(needs);
  const { here } = needs;
  if (status === 'verified') {
    const isDated = here.status === 'verified';
    return { status, line: isDated ? `Checked on ${formatDate(here.verifiedAt)}` : 'Checked in Obrin' };
  }
  if (status === 'key-changed') {
    return { status, line: 'You checked a different key under this name. Compare words again.' };
  }
  const isUnavailable = label === 'check unavailable';
  return { status, line: isUnavailable ? 'This contact cannot be checked just now.' : 'Not checked yet' };
}
