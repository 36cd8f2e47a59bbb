import { MAX_TEXT_LENGTH } from '../../../../lib/chat/message.ts';

/** What is sent of the message box. */
export const messageText = (written: string): string => written.trim();

/** The sentence that says why a text cannot be sent, or null. */
export function textProblem(text: string): string | null {
  const excess = text.length - MAX_TEXT_LENGTH;
  if (excess <= 0) return null;
  return `This message is ${excess} ${excess === 1 ? 'character' : 'characters'} too long. Shorten it, or send it in two.`;
}
