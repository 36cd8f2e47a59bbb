import { messageOf } from '../../../../lib/message-of.ts';
import { isRelayTrouble } from '../../../../lib/nostr/relay-publisher.ts';
import { CredentialExpiredError } from '../../../../lib/room/errors.ts';
import { SealedRecordError } from '../../../../lib/storage/seal.ts';
import { problemText } from '../../../../obrin-login/src/dialog/problem-text.ts';
import { NEEDS_NOSTR } from '../../account/network/account-network.ts';
import { NETWORK_FAILED } from '../create/start-failure.ts';

/** What a failed join means, for the person at the door. */
export type JoinFailure = {
  readonly text: string;
  /** The pass of this device is of no use any more, and the next one is made anew. */
  readonly passRanOut?: true;
};

const SIGNER_SILENT = 'Your signer did not answer. Open your signer app, approve any waiting request, then join again.';

export function joinFailure(error: unknown): JoinFailure {
  const message = messageOf(error);
  if (error instanceof CredentialExpiredError) {
    return { text: 'This device’s pass for this room has run out. Join again to get a new one.', passRanOut: true };
  }
  if (message === NEEDS_NOSTR) return { text: message };
  if (error instanceof SealedRecordError) return { text: `${message} The room stays as it is for everybody else.` };
  if (isRelayTrouble(error)) return { text: NETWORK_FAILED };
  if (message === 'nip46-sign_event-timeout') return { text: SIGNER_SILENT };
  const ofSigner = problemText(error);
  if (ofSigner !== message) return { text: ofSigner };
  const sentence = message.replace(/[.!?]$/, '');
  return { text: `Could not join the room. ${sentence}. Check your connection or sign-in, then try again.` };
}
