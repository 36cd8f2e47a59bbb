import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { type ChatArtItem, resolveChatArt } from '../../chat-art/catalogue.ts';

/** One sticker or GIF of a message. */
export type ShownArtwork = {
  /** Null for what this program does not have: its label stands there. */
  readonly item: ChatArtItem | null;
  readonly label: string;
};

/** The words that stand for stickers and GIFs where they cannot be drawn. A message without other words is sent with them. */
export const artworkLabel = (artwork: readonly ArtworkRef[]): string =>
  artwork.map(({ kind, label }) => `${kind === 'gif' ? 'GIF' : 'Sticker'}: ${label}`).join('; ');

/** What its sender wrote. */
export const writtenWords = ({ text, artwork = [] }: Pick<ChatMessage, 'text' | 'artwork'>): string =>
  text === artworkLabel(artwork) ? '' : text;

/** What of a message is said in words, and what in pictures. None says again what another one does. */
export function wordsAndArtwork({ text, artwork = [] }: Pick<ChatMessage, 'text' | 'artwork'>) {
  const shown: readonly ShownArtwork[] = artwork.map((ref) => ({
    item: resolveChatArt(ref),
    label: artworkLabel([ref]),
  }));
  if (text !== artworkLabel(artwork)) return { text, artwork: shown };
  const known = shown.filter(({ item }) => item);
  return { text: known.length === shown.length ? '' : text, artwork: known };
}
