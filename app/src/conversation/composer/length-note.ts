import { MAX_TEXT_LENGTH } from '../../../../lib/chat/message.ts';
import type { TextLimit } from '../send/message-text.ts';

/** From here on the person may want to know. */
const NEAR_THE_END = 200;

export type LengthNote = { readonly text: string; readonly kind: 'left' | 'too-long' | 'as-file' };

/** What the message box says about the length of its text. Null while there is plenty of room. */
export function lengthNote(written: string, takesFiles: boolean, limit?: TextLimit): LengthNote | null {
  const { length } = written.trim();
  const left = limit ? limit.most - limit.lengthOf(written.trim()) : MAX_TEXT_LENGTH - length;
  if (left > NEAR_THE_END) return null;
  if (left < 0 && takesFiles && !limit) {
    const count = length.toLocaleString();
    const text = `${count} characters. Send will share a short preview and the complete encrypted text document.`;
    return { text, kind: 'as-file' };
  }
  return left >= 0 ? { text: `${left} left`, kind: 'left' } : { text: `${-left} too many`, kind: 'too-long' };
}
