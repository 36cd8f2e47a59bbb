/** Asks for the search of the board on screen, where the key for it does not reach this page. Whoever has one prevents the default. */
export const SEARCH_EVENT = 'board:search';
