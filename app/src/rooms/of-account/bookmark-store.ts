import { isHexKey, isRecord, isWholeNumber } from '../../../../lib/check.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, readEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { readRecord, unlessSealed, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';
import { type BookmarkValue, newBookmarkPlace, readBookmark, secondOf, writeBookmark } from './bookmark-record.ts';

/** The newest version that relays are known to have had. */
export type KnownBookmark = { readonly value: BookmarkValue; readonly event: NostrEvent };

/** A change that no relay has taken yet. */
export type QueuedBookmark = {
  readonly value: BookmarkValue;
  readonly place: string;
  /** The signed event, once there is one: a repetition sends the same. */
  readonly event: NostrEvent | null;
};

export type StoredBookmark = {
  readonly known: KnownBookmark | null;
  readonly queued: QueuedBookmark | null;
  /** Whether the room in this device's list is as the bookmark has it. */
  readonly isApplied: boolean;
};

/** The key by which this device signs copies of the bookmarks, and when it did so last. A new device counts from its first start. */
export type CopyMark = { readonly key: string; readonly at: Seconds };

const BOOKMARKS = 'quendle.bookmarks.';
/** Stands where the others have a room's id. Other versions of the program find no bookmark in it. */
const COPY_MARK = 'copies';

const prefixOf = (pubkey: string) => `${BOOKMARKS}${pubkey}.`;

/** The accounts that have, or had, the room. */
export const bookmarkOwners = (store: PersonStore, roomId: string): readonly string[] =>
  store
    .keys()
    .filter((name) => name.startsWith(BOOKMARKS) && name.endsWith(`.${roomId}`))
    .map((name) => name.slice(BOOKMARKS.length, -1 - roomId.length));

const roomIn = (store: PersonStore, roomId: string, pubkey: string) =>
  standing(readRecord(store, prefixOf(pubkey) + roomId, readStored) ?? NOTHING)?.room;

/** Whether the account has forgotten the room, on any of its devices. */
export const isForgottenByAccount = (store: PersonStore, roomId: string, pubkey: string): boolean =>
  roomIn(store, roomId, pubkey) === null;

/** Whether the account has been in the room on any of its devices, and has it still. */
export const isKeptByAccount = (store: PersonStore, roomId: string, pubkey: string): boolean =>
  Boolean(roomIn(store, roomId, pubkey));

const NOTHING: StoredBookmark = { known: null, queued: null, isApplied: true };

/**
 * What this device knows of an account's bookmarks, and what it still has to tell. It knows no network.
 *
 * Any other window may have written one since. So what is asked about a single room is read anew, and the lists are as they were
 * when `look` was called last.
 */
export class BookmarkStore {
  readonly #store: PersonStore;
  readonly #prefix: string;
  /** The bookmarks as they were read last. The same text gives the same object. */
  readonly #read = new Map<string, { readonly text: string; readonly stored: StoredBookmark }>();

  constructor(store: PersonStore, pubkey: string) {
    this.#store = store;
    this.#prefix = prefixOf(pubkey);
    this.look();
  }

  look(): void {
    const names = this.#store.keys().filter((name) => name.startsWith(this.#prefix));
    const roomIds = names.map((name) => name.slice(this.#prefix.length)).filter((name) => name !== COPY_MARK);
    for (const roomId of new Set([...this.#read.keys(), ...roomIds])) this.of(roomId);
  }

  of(roomId: string): StoredBookmark {
    const text = unlessSealed(() => this.#store.get(this.#prefix + roomId), null);
    const before = this.#read.get(roomId);
    if (before?.text === text) return before.stored;
    const stored = text === null ? null : readStored(parseJson(text));
    if (text === null || !stored) this.#read.delete(roomId);
    else this.#read.set(roomId, { text, stored });
    return stored ?? NOTHING;
  }

  /** The bookmark that counts for the room: a change from here, or the one that relays have. */
  value(roomId: string): BookmarkValue | null {
    return standing(this.of(roomId));
  }

  /** The bookmark that counts for each room. */
  values(): readonly BookmarkValue[] {
    return this.all().flatMap((stored) => standing(stored) ?? []);
  }

  unapplied(): readonly BookmarkValue[] {
    return this.all().flatMap((stored) => (stored.isApplied ? [] : (standing(stored) ?? [])));
  }

  all(): readonly StoredBookmark[] {
    return [...this.#read.values()].map(({ stored }) => stored);
  }

  nextQueued(): QueuedBookmark | null {
    return this.all().find(({ queued }) => queued)?.queued ?? null;
  }

  get copyMark(): CopyMark | null {
    return unlessSealed(() => readRecord(this.#store, this.#prefix + COPY_MARK, readCopyMark), null);
  }

  keepCopyMark(mark: CopyMark): void {
    writeRecord(this.#store, this.#prefix + COPY_MARK, mark);
  }

  /** How many rooms the account has. */
  get rooms(): number {
    return this.values().filter(({ room }) => room).length;
  }

  /**
   * Queues a change behind all that is known of the room, also when the clock was set back. Without a time it comes right behind
   * that, so that whatever has happened since on another device still counts.
   */
  queue(value: Omit<BookmarkValue, 'at'>, atMs = 0): QueuedBookmark {
    const { known, queued } = this.of(value.roomId);
    const latest = Math.max(...[known, queued].map((each) => (each ? secondOf(each.value) : 0)));
    const place = (known && tagValue(known.event, 'd')) ?? queued?.place ?? newBookmarkPlace();
    const next = { value: { ...value, at: Math.max(atMs, (latest + 1) * 1000) }, place, event: null };
    this.put(value.roomId, { queued: next, isApplied: false });
    return next;
  }

  /** Dates a change anew that was made while the clock was ahead: its true time is unknown. Stores nothing. */
  dateAnew(queued: QueuedBookmark, nowMs: number): QueuedBookmark {
    const { value, place } = queued;
    const { known } = this.of(value.roomId);
    const behind = known ? (secondOf(known.value) + 1) * 1000 : 0;
    // the person may have come back to a forgotten room since, on another device
    const at = known && !value.room ? behind : Math.max(nowMs, behind);
    return at < value.at ? { value: { ...value, at }, place, event: null } : queued;
  }

  /** Forgets the room's bookmark. The next look-up finds it on the relays as if it were new. */
  forget(roomId: string): void {
    this.#store.remove(this.#prefix + roomId);
    this.#read.delete(roomId);
  }

  put(roomId: string, change: Partial<StoredBookmark>): void {
    const next = { ...this.of(roomId), ...change };
    const text = JSON.stringify(writeStored(next));
    this.#store.set(this.#prefix + roomId, text);
    this.#read.set(roomId, { text, stored: next });
  }
}

const standing = ({ known, queued }: StoredBookmark): BookmarkValue | null => (queued ?? known)?.value ?? null;

/** Writes a bookmark as other versions of the program keep it, but for `isApplied`, which they don't know. */
const writeStored = ({ known, queued, isApplied }: StoredBookmark) => ({
  ...(known && {
    record: {
      value: writeBookmark(known.value),
      d: tagValue(known.event, 'd'),
      id: known.event.id,
      event: known.event,
    },
  }),
  ...(queued && {
    pending: {
      value: writeBookmark(queued.value),
      d: queued.place,
      ...(queued.event && { event: queued.event }),
    },
  }),
  isApplied,
});

const readCopyMark = (value: unknown): CopyMark | null =>
  isRecord(value) && isHexKey(value.key) && isWholeNumber(value.at) ? { key: value.key, at: value.at } : null;

/** Reads a stored bookmark. Some devices have `known`, `queued` and `place` from before. */
function readStored(value: unknown): StoredBookmark | null {
  if (!isRecord(value)) return null;
  const known = readKept(value.record ?? value.known);
  const queued = readKept(value.pending ?? value.queued);
  // an earlier version has queued what relays had lost, and they may refuse it for good
  const isChange = queued && !(queued.event && queued.event.id === known?.event?.id);
  return {
    known: known?.event ? { value: known.value, event: known.event } : null,
    queued: isChange && typeof queued.place === 'string' ? { ...queued, place: queued.place } : null,
    isApplied: value.isApplied !== false,
  };
}

function readKept(kept: unknown) {
  if (!isRecord(kept)) return null;
  const value = readBookmark(kept.value);
  return value && { value, event: readEvent(kept.event), place: kept.d ?? kept.place };
}
