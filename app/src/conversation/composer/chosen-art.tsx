import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { ArtPicture } from '../../chat-art/art-picture.tsx';
import { wordsAndArtwork } from '../text/artwork.ts';

const SIZE = 32;

type ChosenProps = { readonly artwork: readonly ArtworkRef[]; remove(index: number): void };

/** The stickers and GIFs of the message that is being written. */
export const ChosenArt = ({ artwork, remove }: ChosenProps) => (
  <ul class="chosen-art" aria-label="Stickers and GIFs in this message">
    {wordsAndArtwork({ text: '', artwork }).artwork.map(({ item, label }, index) => (
      <li>
        {item && <ArtPicture item={item} size={SIZE} />}
        {label}
        <button class="icon-button" type="button" aria-label={`Remove ${label}`} onClick={() => remove(index)}>
          <Icon name="close" />
        </button>
      </li>
    ))}
  </ul>
);
