import { CONVERSATION_CLOSED } from '../../../../lib/chat/errors.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { CredentialRenewalError, type RenewalFailure } from '../../../../lib/room/errors.ts';
import { type CheckResult, MESSAGE_PREPARATION_FAILED, SIGNER_UNAVAILABLE } from '../../diagnostics/check-result.ts';

export const SIGNER_SLOW = 'Your signer did not answer, so this message is waiting. Open your signer and it will send.';

const TEXTS: Readonly<Record<RenewalFailure, string>> = {
  'signer-slow': SIGNER_SLOW,
  signer:
    'Your signer did not renew this device’s access to the room, so this message has not been sent. Open your signer, then press Send to try again.',
  storage:
    'This device could not save its renewed access to the room, so this message has not been sent. Press Send to try again.',
  'cannot-renew':
    'This paired device’s access to the room has run out, and only the device that holds your identity can renew it. Pair this device again from there to keep sending.',
  left: CONVERSATION_CLOSED,
};

const NOT_CONNECTED =
  'Your Nostr account is not connected in this tab, so this message has not been sent. Reconnect it, then press Send.';

/** Nothing is to be found out about a room that the person has left. */
export function sendFinding(error: unknown): CheckResult | undefined {
  const reason = error instanceof CredentialRenewalError ? error.reason : null;
  if (reason === 'left') return undefined;
  return reason === 'signer' ? SIGNER_UNAVAILABLE : MESSAGE_PREPARATION_FAILED;
}

/** The sentence for a message that could not be made or sent. */
export function sendFailureMessage(error: unknown): string {
  if (!(error instanceof CredentialRenewalError)) return messageOf(error);
  return error.reason === 'signer' && /not connected/i.test(error.message) ? NOT_CONNECTED : TEXTS[error.reason];
}
