import { CredentialExpiredError } from '../../../../lib/chat/errors.ts';
import { CredentialRenewalError } from '../../../../lib/room/errors.ts';
import type { Status } from '../../shell/status-line.ts';
import type { Conversation } from '../conversation.ts';
import { SIGNER_SLOW } from './send-failure.ts';

export const KEY_AWAITED =
  'This device still lacks the room’s new key, so this message is waiting. It goes out once a member who has the key is here.';

/** After this the person hears what their message waits for. */
const PATIENCE = { timeoutMs: 4_000 };

/**
 * Runs what needs the room's present key and the device's pass for the conversation. Members bring the key. The pass is renewed when it
 * has run out, which may take as long as the person's signer does. `say` tells what is waited for, and takes that back.
 */
export async function withAccess<T>(
  { log, ensureKey, ensureAccess }: Pick<Conversation, 'log' | 'ensureKey' | 'ensureAccess'>,
  work: () => T,
  say: (status: Status) => void,
): Promise<T> {
  async function telling(text: string, wait: () => Promise<unknown>): Promise<void> {
    say({ kind: 'progress', text });
    await wait().finally(() => say({ kind: 'done', text: '', insteadOf: text }));
  }
  async function getKey(): Promise<void> {
    if (!(await ensureKey(PATIENCE))) await telling(KEY_AWAITED, ensureKey);
  }

  // what this device sent before it restarted counts for its pace
  await log.recalled;
  await getKey();
  try {
    return work();
  } catch (error) {
    if (!(error instanceof CredentialExpiredError)) throw error;
  }
  try {
    await ensureAccess(PATIENCE);
  } catch (error) {
    if (!(error instanceof CredentialRenewalError && error.reason === 'signer-slow')) throw error;
    await telling(SIGNER_SLOW, ensureAccess);
  }
  // the signer may have slept for hours
  await getKey();
  return work();
}
