/*
 * Hands a sticker or GIF to the shared picture component; for a GIF, the address given as `png` is
 * a GIF file.
 */
import { Picture } from '../emoji/picture.tsx';
import type { ChatArtItem } from './catalogue.ts';

type ArtProps = { readonly item: ChatArtItem; readonly size: number; readonly alt?: string };

/** A sticker or a GIF. */
export const ArtPicture = ({ item, size, alt = '' }: ArtProps) => (
  <Picture
    key={item.url}
    size={size}
    alt={alt}
    webp={item.displayUrl}
    png={item.url}
    still={{ webp: item.displayPreview, png: item.preview }}
  />
);
