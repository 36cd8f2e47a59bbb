import { ArtPicture } from '../../chat-art/art-picture.tsx';
import type { ShownArtwork } from '../text/artwork.ts';

const SIZE = 160;

/** The stickers and GIFs of a message. */
export const MessageArtwork = ({ artwork }: { readonly artwork: readonly ShownArtwork[] }) => (
  <>
    {artwork.map(({ item, label }) => (
      <p class="artwork">{item ? <ArtPicture item={item} size={SIZE} alt={label} /> : label}</p>
    ))}
  </>
);
