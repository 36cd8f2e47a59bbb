import { MAX_TEXT_LENGTH } from '../../../../lib/chat/message.ts';

/** From here on the person may want to know. */
const NEAR_THE_END = 200;

export type LengthNote = { readonly text: string; readonly isTooLong: boolean };

/** What the message box says about the length of its text. Null while there is plenty of room. */
export function lengthNote(written: string): LengthNote | null {
  const left = MAX_TEXT_LENGTH - written.trim().length;
  if (left > NEAR_THE_END) return null;
  return left >= 0 ? { text: `${left} left`, isTooLong: false } : { text: `${-left} too many`, isTooLong: true };
}
