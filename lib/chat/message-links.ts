import { type ChatMessage, isPlainMessage, messageKey, refOf } from './message.ts';
import { compareHeld, type MessageIndex } from './message-index.ts';

/** Edits of edits and replies to replies are followed this far, so that a circle does not go on for ever. */
const MAX_HOPS = 8;

const NONE: readonly never[] = [];

/** Whether it is a message of its own. Without the original, its newest correction stands for it. */
export function stands(index: MessageIndex, message: ChatMessage): boolean {
  if (message.replaces === undefined) return isPlainMessage(message);
  const others = index.about(correctedKey(message));
  if (others.findLast(isCorrection) !== message) return false;
  const key = originalKey(index, message);
  const original = index.byKey.get(key);
  return !(original && isPlainMessage(original)) && correctionsOf(index, key).at(-1) === message;
}

/** The message with this key, or the correction that stands for it. */
export function findStanding(index: MessageIndex, key: string): ChatMessage | undefined {
  const message = index.byKey.get(key);
  if (message && isPlainMessage(message)) return message;
  return index.about(key).find((each) => isCorrection(each) && stands(index, each));
}

/** All corrections of this message, oldest first, also corrections of corrections. */
export function correctionsOf(index: MessageIndex, key: string): readonly ChatMessage[] {
  let found = index.about(key).filter(isCorrection);
  if (found.length === 0) return NONE;
  let all = found;
  for (let hop = 0; hop < MAX_HOPS && found.length > 0; hop++) {
    found = found.flatMap((correction) => index.about(messageKey(refOf(correction))).filter(isCorrection));
    all = all.concat(found);
  }
  return all.filter((correction) => originalKey(index, correction) === key).sort(compareHeld);
}

export const correctedKey = ({ participant, replaces = '' }: ChatMessage): string =>
  messageKey({ participant, messageId: replaces });

/** A message may name any message of a thread to join it. */
export const namedThread = ({ thread, reply }: ChatMessage) => thread ?? reply;

/** Returns the message itself when it is in no thread, and null when the beginning cannot be found. */
export function threadBeginning(index: MessageIndex, message: ChatMessage): ChatMessage | null {
  let at: ChatMessage | undefined = message;
  for (let hop = 0; hop <= MAX_HOPS && at; hop++) {
    const named = namedThread(at);
    if (!named) return at;
    at = findStanding(index, messageKey(named));
  }
  return null;
}

const isCorrection = ({ replaces }: ChatMessage) => replaces !== undefined;

/** The key of the message that a chain of corrections changes. */
function originalKey(index: MessageIndex, correction: ChatMessage): string {
  let key = correctedKey(correction);
  for (let hop = 0; hop < MAX_HOPS; hop++) {
    const corrected = index.byKey.get(key);
    if (!corrected || !isCorrection(corrected)) break;
    key = correctedKey(corrected);
  }
  return key;
}
