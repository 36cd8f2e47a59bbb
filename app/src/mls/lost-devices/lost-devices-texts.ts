import type { ConfirmedState } from '../../../../lib/mls/custody/types.ts';
import type { RevocationRecordView } from '../../../../lib/mls/revocation/request-attempts.ts';

/** What the group about lost devices says. */

export const ABOUT =
  'Check retained requests with the witness, even when this browser no longer has a device in the room. Only your previously observed devices and their authenticated keepers appear here.';
/** Groups that are made with this program have admins, and no keeper whom a person could ask. */
export const WHAT_HELPS =
  'To shut a lost device out of your private groups, ask an admin of each group to remove it there. Where another device of yours is an admin, you can do that yourself.';
export const WHAT_IS_ASKED =
  'Ask this keeper to remove your lost or compromised device and revoke its grants now. Room and box hints are retained observations; the keeper must check its current ledger. Public DM relays can see the recipient, your connection address, timing and volume. Sending does not prove that the keeper read or performed the request.';
export const CONNECT_SIGNER = 'Connect this account’s signer with private-message encryption before sending.';
export const NOT_CONFIRMED = 'The send was not confirmed. Check the current request before choosing a fresh retry.';

export type RetainedRequests = ConfirmedState<readonly RevocationRecordView[]>;

/** Why there is no request to show. Null when there is one. */
export function whyNoRequests(retained: RetainedRequests | undefined): string | null {
  if (!retained) return 'Retained requests have not been checked in this view.';
  if (retained.state === 'fenced') {
    return 'Saved requests could not be verified. Use the installation recovery controls.';
  }
  if (retained.state === 'pending') {
    return 'The witness has not confirmed the retained requests. Check again when it is available.';
  }
  return retained.value.length > 0 ? null : 'No retained device requests are recorded for this account.';
}

export function requestStatus({ sentAt, requestState }: RevocationRecordView): string {
  if (sentAt !== null) {
    return 'Request sent to a keeper relay. Keeper receipt, removal and grant revocation are unconfirmed.';
  }
  return requestState === 'unconfirmed'
    ? 'Request publication is unconfirmed. An earlier attempt may have reached a relay. It will not be resent automatically.'
    : 'No current confirmed request is retained. This does not establish whether an earlier request reached its keeper or whether any device or grant was removed.';
}

export const sendLabel = ({ requestRevision }: RevocationRecordView): string =>
  requestRevision === 0 ? 'Send request to keeper' : 'Send a fresh request to keeper';
