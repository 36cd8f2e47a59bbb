import { CredentialExpiredError } from '../../../../lib/chat/errors.ts';
import { CredentialRenewalError } from '../../../../lib/room/errors.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';

/** After this the person hears that their signer does not answer. */
const SIGNER_PATIENCE_MS = 4_000;

/**
 * Runs what needs the device's pass for the room. When the pass has run out, it is renewed first, which may take as long as
 * the person's signer does.
 */
export async function withRoomAccess<T>(
  session: Pick<RoomSession, 'ensureCredential'>,
  work: () => T,
  onSignerSlow: () => void,
): Promise<T> {
  try {
    return work();
  } catch (error) {
    if (!(error instanceof CredentialExpiredError)) throw error;
  }
  try {
    await session.ensureCredential({ timeoutMs: SIGNER_PATIENCE_MS });
  } catch (error) {
    if (!(error instanceof CredentialRenewalError && error.reason === 'signer-slow')) throw error;
    onSignerSlow();
    await session.ensureCredential();
  }
  return work();
}
