import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { ArtPicture } from '../../chat-art/art-picture.tsx';
import { type ChatArtItem, titleOf } from '../../chat-art/catalogue.ts';
import type { ShownArtwork } from '../text/artwork.ts';

const SIZE = 160;
/** As large as the pictures were drawn. */
const LARGE_SIZE = 320;

type ArtworkProps = {
  readonly artwork: readonly ShownArtwork[];
  /** Whether the keyboard reaches what can be pressed in the message. */
  readonly isReachable?: boolean;
};

/** The stickers and GIFs of a message. A press on one shows it large. */
export const MessageArtwork = ({ artwork, isReachable = true }: ArtworkProps) => (
  <>
    {artwork.map(({ item, label }) => (
      <p class="artwork">
        {item ? (
          <button
            class="expand"
            type="button"
            tabIndex={isReachable ? 0 : -1}
            aria-label={`Expand ${titleOf(item)}`}
            aria-haspopup="dialog"
            onClick={({ currentTarget }) => showLarge(currentTarget.ownerDocument, item, label)}
          >
            <ArtPicture item={item} size={SIZE} alt={label} />
          </button>
        ) : (
          label
        )}
      </p>
    ))}
  </>
);

function showLarge(document: Document, item: ChatArtItem, label: string): void {
  openSheet(document, {
    id: 'artworkViewer',
    label: 'artworkTitle',
    focus: '.sheet-head button',
    view: ({ close }) => (
      <SheetPage id="artworkTitle" title={titleOf(item)} close={close}>
        <ArtPicture item={item} size={LARGE_SIZE} alt={label} />
      </SheetPage>
    ),
  });
}
