import { type ChatMessage, MAX_TEXT_LENGTH } from '../../../../lib/chat/message.ts';
import { cutText, sanitiseFileName } from '../../../../lib/files/file-names.ts';
import { artworkLabel } from '../text/artwork.ts';

const SUMMARY_LENGTH = 600;

/** What is sent of the message box. */
export const messageText = (written: string): string => written.trim();

/** The limit of a place that takes shorter texts than usual, and where a longer one cannot go as a file. */
export type TextLimit = {
  readonly most: number;
  lengthOf(text: string): number;
  /** The sentence for a writer who sends more. */
  readonly refusal: string;
};

/** A longer text goes as a file. */
export const isTooLong = (text: string): boolean => text.length > MAX_TEXT_LENGTH;

/** What the message says beside its files, stickers and GIFs: there is always a text. */
export function wordsBeside(
  { attachments = [], artwork = [] }: Pick<ChatMessage, 'attachments' | 'artwork'>,
  text: string,
): string {
  if (isTooLong(text)) return summaryOf(text);
  if (text) return text;
  if (attachments.length === 0) return artworkLabel(artwork);
  if (attachments.length > 1) return `Shared ${attachments.length} files`;
  const name = attachments[0]?.name;
  return name ? `Shared a file: ${sanitiseFileName(name).name}` : 'Shared a file';
}

function summaryOf(text: string): string {
  const count = text.length.toLocaleString();
  const hint = `Shared full text (${count} characters). Open the encrypted document to read or copy everything.`;
  return `${hint}\n\n${cutText(text, SUMMARY_LENGTH)}…`;
}
