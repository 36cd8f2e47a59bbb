import { CredentialExpiredError } from '../../../../lib/chat/errors.ts';
import { CredentialRenewalError } from '../../../../lib/room/errors.ts';
import type { Status } from '../../shell/status-line.ts';
import type { Conversation } from '../conversation.ts';
import { SIGNER_SLOW } from './send-failure.ts';

/** After this the person hears that their signer is awaited, and the outbox waits for the room's key. */
const PATIENCE = { timeoutMs: 4_000 };

/**
 * Runs what needs the room's present key and the device's pass for the conversation. Members bring the key: until then the outbox holds what
 * was made under the one before, also over a restart, and makes it anew. The pass is renewed when it has run out, which may take as long as
 * the person's signer does. `say` tells that, and takes it back.
 */
export async function withAccess<T>(
  { log, ensureKey, ensureAccess }: Pick<Conversation, 'log' | 'ensureKey' | 'ensureAccess'>,
  work: () => T,
  say: (status: Status) => void,
): Promise<T> {
  // what this device sent before it restarted counts for its pace
  await log.recalled;
  await ensureKey(PATIENCE);
  try {
    return work();
  } catch (error) {
    if (!(error instanceof CredentialExpiredError)) throw error;
  }
  try {
    await ensureAccess(PATIENCE);
  } catch (error) {
    if (!(error instanceof CredentialRenewalError && error.reason === 'signer-slow')) throw error;
    say({ kind: 'progress', text: SIGNER_SLOW });
    await ensureAccess().finally(() => say({ kind: 'done', text: '', insteadOf: SIGNER_SLOW }));
  }
  // the signer may have slept for hours
  await ensureKey(PATIENCE);
  return work();
}
