import type { PersonStore } from '../../records/stores.ts';
import { BookmarkStore, bookmarkOwners } from './bookmark-store.ts';

/**
 * Keeps a room that is gone from coming back with an account that still has it. The account's other devices hear of it as soon as
 * the account is here again, and its relays.
 */
export function buryRoom(records: PersonStore, roomId: string, nowMs: number): void {
  for (const pubkey of bookmarkOwners(records, roomId)) {
    const bookmarks = new BookmarkStore(records, pubkey);
    if (bookmarks.value(roomId)?.room) bookmarks.queue({ roomId, room: null, secret: null, owner: null }, nowMs);
  }
}
