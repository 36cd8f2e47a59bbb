/**
 * Asks for the search of the board on screen, where the key for it does not reach this page. A board that opens its search prevents the
 * event's default.
 */
export const SEARCH_EVENT = 'board:search';
