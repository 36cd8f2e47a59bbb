/*
 * Draws artwork as a grid of cards, and one piece large when asked. Neither view keeps state: a
 * card hands its item and its own button to `preview`, so that the parent can return the focus
 * there, while the add button hands over the item alone.
 */
import type { Clock } from '../../../../lib/flow/clock.ts';
import { ArtPicture } from '../art-picture.tsx';
import { type ChatArtItem, titleOf } from '../catalogue.ts';
import { whenHeld } from './when-held.ts';

type ArtActions = {
  add(item: ChatArtItem): void;
  /** Shows one large, and gives the focus back to `card` afterwards. */
  preview(item: ChatArtItem, card: HTMLElement): void;
};

const CARD_SIZE = 96;
const LARGE_SIZE = 240;

type GridProps = ArtActions & {
  readonly items: readonly ChatArtItem[];
  readonly clock: Clock;
};

/**
 * Click and hold lead to the same `preview`, each with the button as the card to focus afterwards.
 */
export const MediaGrid = ({ items, clock, add, preview }: GridProps) => (
  <ul class="art-grid">
    {items.map((item) => (
      <li key={item.url}>
        <button
          type="button"
          title={`Preview ${item.name}`}
          aria-label={`Preview ${item.name}`}
          onClick={({ currentTarget }) => preview(item, currentTarget)}
          onPointerDown={(event) => whenHeld(event, clock, (card) => preview(item, card))}
        >
          <ArtPicture item={item} size={CARD_SIZE} />
          {titleOf(item)}
        </button>
        <AddButton item={item} add={add} />
      </li>
    ))}
  </ul>
);

type PreviewProps = Pick<ArtActions, 'add'> & { readonly item: ChatArtItem; back(): void };

export const ArtPreview = ({ item, add, back }: PreviewProps) => (
  <div class="art-preview">
    <button class="link-button" type="button" ref={takeFocus} onClick={back}>
      Back to choices
    </button>
    <ArtPicture item={item} size={LARGE_SIZE} alt={titleOf(item)} />
    <AddButton item={item} add={add} />
  </div>
);

const AddButton = ({ item, add }: Pick<PreviewProps, 'item' | 'add'>) => (
  <button class="link-button" type="button" aria-label={`Add ${item.name}`} onClick={() => add(item)}>
    Add to message
  </button>
);

/**
 * Kept outside the component so that the ref stays the same function: Preact calls a new ref
 * function after each redraw, which would pull the focus back here.
 */
const takeFocus = (button: HTMLElement | null) => button?.focus();
