import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';

/** The words that stand for stickers and GIFs where they cannot be drawn. A message without other words is sent with them. */
export const artworkLabel = (artwork: readonly ArtworkRef[]): string =>
  artwork.map(({ kind, label }) => `${kind === 'gif' ? 'GIF' : 'Sticker'}: ${label}`).join('; ');

/** What of it the text does not say already. */
export function unsaidArtwork(artwork: readonly ArtworkRef[], text: string): string {
  const label = artworkLabel(artwork);
  return label === text ? '' : label;
}
