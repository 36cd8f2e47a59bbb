import { MAX_TEXT_LENGTH } from '../../../../lib/chat/message.ts';

/** From here on the person may want to know. */
const NEAR_THE_END = 200;

export type LengthNote = { readonly text: string; readonly kind: 'left' | 'too-long' | 'as-file' };

/** What the message box says about the length of its text. Null while there is plenty of room. */
export function lengthNote(written: string, takesFiles: boolean): LengthNote | null {
  const { length } = written.trim();
  const left = MAX_TEXT_LENGTH - length;
  if (left > NEAR_THE_END) return null;
  if (left < 0 && takesFiles) {
    const count = length.toLocaleString();
    const text = `${count} characters. Send will share a short preview and the complete encrypted text document.`;
    return { text, kind: 'as-file' };
  }
  return left >= 0 ? { text: `${left} left`, kind: 'left' } : { text: `${-left} too many`, kind: 'too-long' };
}
