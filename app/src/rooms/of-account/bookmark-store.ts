import { isRecord } from '../../../../lib/check.ts';
import { type NostrEvent, readEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { readAllRecords, readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';
import { type BookmarkValue, newBookmarkPlace, readBookmark, secondOf, writeBookmark } from './bookmark-record.ts';

/** The newest version that relays are known to have had. */
export type KnownBookmark = { readonly value: BookmarkValue; readonly event: NostrEvent };

/** A change that no relay has taken yet. */
export type QueuedBookmark = {
  readonly value: BookmarkValue;
  readonly place: string;
  /** Once it is signed: a repetition sends the same event. */
  readonly event: NostrEvent | null;
};

export type StoredBookmark = {
  readonly known: KnownBookmark | null;
  readonly queued: QueuedBookmark | null;
  /** The room in this device's list is as the bookmark has it. */
  readonly isApplied: boolean;
};

const BOOKMARKS = 'quendle.bookmarks.';

const recordOf = (pubkey: string, roomId: string) => `${BOOKMARKS}${pubkey}.${roomId}`;

/** The accounts that have, or had, the room. */
export const bookmarkOwners = (store: PersonStore, roomId: string): readonly string[] =>
  store
    .keys()
    .filter((name) => name.startsWith(BOOKMARKS) && name.endsWith(`.${roomId}`))
    .map((name) => name.slice(BOOKMARKS.length, -1 - roomId.length));

/** Whether the account has forgotten the room, on any of its devices. */
export function isForgottenByAccount(store: PersonStore, pubkey: string, roomId: string): boolean {
  const { known, queued } = readRecord(store, recordOf(pubkey, roomId), readStored) ?? NOTHING;
  return (queued ?? known)?.value.room === null;
}

const NOTHING: StoredBookmark = { known: null, queued: null, isApplied: true };

/** What this device knows of an account's bookmarks, and what it still has to tell. It knows no network. */
export class BookmarkStore {
  readonly #store: PersonStore;
  readonly #prefix: string;
  readonly #bookmarks: Map<string, StoredBookmark>;

  constructor(store: PersonStore, pubkey: string) {
    this.#store = store;
    this.#prefix = recordOf(pubkey, '');
    const kept = readAllRecords(store, this.#prefix, readStored);
    this.#bookmarks = new Map(kept.flatMap(({ id, value }) => (value ? [[id, value]] : [])));
  }

  of(roomId: string): StoredBookmark {
    return this.#bookmarks.get(roomId) ?? NOTHING;
  }

  /** What holds for the room: a change from here, or what the relays have. */
  value(roomId: string): BookmarkValue | null {
    const { known, queued } = this.of(roomId);
    return (queued ?? known)?.value ?? null;
  }

  /** The same for each room. */
  values(): readonly BookmarkValue[] {
    return [...this.#bookmarks.keys()].flatMap((roomId) => this.value(roomId) ?? []);
  }

  unapplied(): readonly BookmarkValue[] {
    return this.values().filter(({ roomId }) => !this.of(roomId).isApplied);
  }

  all(): readonly StoredBookmark[] {
    return [...this.#bookmarks.values()];
  }

  nextQueued(): QueuedBookmark | null {
    return this.all().find(({ queued }) => queued)?.queued ?? null;
  }

  /** How many rooms the account has. */
  get rooms(): number {
    return this.values().filter(({ room }) => room).length;
  }

  /**
   * Puts the change after everything that is known of the room, also when the clock was set back. Without a time it comes right
   * behind that: whatever has happened since, somewhere else, still counts.
   */
  queue(value: Omit<BookmarkValue, 'at'>, atMs = 0): QueuedBookmark {
    const { known, queued } = this.of(value.roomId);
    const latest = Math.max(...[known, queued].map((each) => (each ? secondOf(each.value) : 0)));
    const place = (known && tagValue(known.event, 'd')) ?? queued?.place ?? newBookmarkPlace();
    const next = { value: { ...value, at: Math.max(atMs, (latest + 1) * 1000) }, place, event: null };
    this.put(value.roomId, { queued: next, isApplied: false });
    return next;
  }

  /** The next look-up finds it on the relays as if it were new. */
  forget(roomId: string): void {
    this.#bookmarks.delete(roomId);
    this.#store.remove(this.#prefix + roomId);
  }

  put(roomId: string, change: Partial<StoredBookmark>): void {
    const next = { ...this.of(roomId), ...change };
    this.#bookmarks.set(roomId, next);
    const [known, queued] = [next.known, next.queued].map(
      (kept) => kept && { ...kept, value: writeBookmark(kept.value) },
    );
    writeRecord(this.#store, this.#prefix + roomId, { ...next, known, queued });
  }
}

function readStored(value: unknown): StoredBookmark | null {
  if (!isRecord(value)) return null;
  const known = readKept(value.known);
  const queued = readKept(value.queued);
  return {
    known: known?.event ? { value: known.value, event: known.event } : null,
    queued: queued && typeof queued.place === 'string' ? { ...queued, place: queued.place } : null,
    isApplied: value.isApplied !== false,
  };
}

function readKept(kept: unknown) {
  if (!isRecord(kept)) return null;
  const value = readBookmark(kept.value);
  return value && { value, event: readEvent(kept.event), place: kept.place };
}
