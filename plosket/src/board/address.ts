const CARD_ID = /^[\w-]{1,128}$/;

/** The address of a board, with the open card, so that a card has a link and "Back" closes it. */
export const boardAddress = (boardId: string, cardId: string | null): string =>
  `#/b/${boardId}${cardId === null ? '' : `/c/${cardId}`}`;

export const isCardId = (value: unknown): value is string => typeof value === 'string' && CARD_ID.test(value);

/** The card that an address opens. Null when it names another board, or no card. */
export function openCardIn(hash: string, boardId: string): string | null {
  const start = boardAddress(boardId, '');
  const id = hash.startsWith(start) ? hash.slice(start.length) : '';
  return isCardId(id) ? id : null;
}

/** Lets the link "Skip to board" move only the focus: the address belongs to the board and stays. */
export function focusBySkipLink(root: HTMLElement): void {
  root.ownerDocument.querySelector('.skip-link')?.addEventListener('click', (event) => {
    event.preventDefault();
    root.focus();
  });
}
