import type { BoardPage } from '../page.ts';
import { type CardHand, createCardHand } from './card-hand.ts';
import { attachCardDrag } from './drag.ts';
import { attachKeyboardMoves } from './keyboard-move.ts';
import { createCardSlides } from './slide.ts';

/** All that moves cards among the columns of a board. */
export type CardMoves = Pick<CardHand, 'arrange'> & {
  attach(area: HTMLElement): () => void;
  /** Runs before the columns are drawn, and gives what runs after it. */
  watch(area: HTMLElement | null, lists: ReturnType<CardHand['arrange']>): () => void;
};

export function createCardMoves(page: BoardPage): CardMoves {
  const hand = createCardHand(page);
  const slides = createCardSlides();
  return {
    arrange: hand.arrange,
    attach(area) {
      const ends = [attachCardDrag(area, page, hand), attachKeyboardMoves(area, page, hand)];
      return () => {
        for (const end of ends) end();
      };
    },
    watch(area, lists) {
      const slide = slides.watch(area, lists);
      return () => {
        slide();
        hand.drawn();
      };
    },
  };
}
