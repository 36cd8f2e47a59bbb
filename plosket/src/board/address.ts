const CARD_ID = /^[\w-]{1,128}$/;

/** Which card is open stands in the address, so that a card has a link and "Back" closes it. */
export const boardAddress = (boardId: string, cardId: string | null): string =>
  `#/b/${boardId}${cardId === null ? '' : `/c/${cardId}`}`;

export const isCardId = (value: unknown): value is string => typeof value === 'string' && CARD_ID.test(value);

/** Null when the address names another board, or no card. */
export function openCardIn(hash: string, boardId: string): string | null {
  const start = boardAddress(boardId, '');
  const id = hash.startsWith(start) ? hash.slice(start.length) : '';
  return isCardId(id) ? id : null;
}

/** The address names a board: where the link "Skip to board" leads, the focus goes alone. */
export function focusBySkipLink(root: HTMLElement): void {
  root.ownerDocument.querySelector('.skip-link')?.addEventListener('click', (event) => {
    event.preventDefault();
    root.focus();
  });
}
