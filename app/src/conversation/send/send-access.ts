import { CredentialExpiredError } from '../../../../lib/chat/errors.ts';
import { CredentialRenewalError } from '../../../../lib/room/errors.ts';
import type { Conversation } from '../conversation.ts';

/** After this the person hears that their signer does not answer. */
const SIGNER_PATIENCE_MS = 4_000;

/**
 * Runs what needs the device's pass for the conversation. When the pass has run out, it is renewed first, which may take as long as
 * the person's signer does.
 */
export async function withAccess<T>(
  { log, ensureAccess }: Pick<Conversation, 'log' | 'ensureAccess'>,
  work: () => T,
  onSignerSlow: () => void,
): Promise<T> {
  // what this device sent before it restarted counts for its pace
  await log.recalled;
  try {
    return work();
  } catch (error) {
    if (!(error instanceof CredentialExpiredError)) throw error;
  }
  try {
    await ensureAccess({ timeoutMs: SIGNER_PATIENCE_MS });
  } catch (error) {
    if (!(error instanceof CredentialRenewalError && error.reason === 'signer-slow')) throw error;
    onSignerSlow();
    await ensureAccess();
  }
  return work();
}
