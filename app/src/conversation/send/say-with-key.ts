import { ConversationClosedError } from '../../../../lib/chat/errors.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { KEY_MISSING } from '../notes/lock-lines.ts';

/** For so long a press may stay without an answer. */
const PATIENCE = { timeoutMs: 4_000 };

/**
 * Tells the room something that no outbox keeps, such as its new name. It is sealed under the room's present key: `say` is called again
 * when the key has changed in that moment. Rejects with the sentence to show while this device lacks the key.
 */
export async function sayWithKey<T>({ ensureKey }: Pick<RoomSession, 'ensureKey'>, say: () => Promise<T>): Promise<T> {
  async function getKey(): Promise<void> {
    if (!(await ensureKey(PATIENCE))) throw new Error(KEY_MISSING);
  }

  await getKey();
  try {
    return await say();
  } catch (error) {
    if (!(error instanceof ConversationClosedError)) throw error;
  }
  await getKey();
  return say();
}
