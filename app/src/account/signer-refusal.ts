import { messageOf } from '../../../lib/message-of.ts';

/** A signer that sleeps says nothing of the kind, and neither does a relay on the way to it. */
const REFUSAL = /\b(denied|declined|rejected|refused|permission|not allowed|approval required)\b/i;

/**
 * Whether the person has said no in their signer, or has told it to say so. For what the signer itself has answered: a relay or a file server
 * refuses in the same words, and `signerTrouble` (`lib/board/upkeep/`) leaves those out.
 */
export const isSignerRefusal = (error: unknown): boolean => REFUSAL.test(messageOf(error));
