import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { isNewer, type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { copiesFilter, eventsInCopy } from '../../../../lib/nostr/event-copies.ts';
import { signExactly } from '../../../../lib/nostr/sign-exactly.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { Signer } from '../../../../obrin-login/src/signer.ts';
import { putBack, SYNC, upToDate } from '../../account/network/sync-texts.ts';
import { noteAccountHeard } from '../../records/account-heard.ts';
import { loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { Status } from '../../shell/status-line.ts';
import { createAccountCopies } from './account-copies.ts';
import type { AccountRooms } from './account-rooms.ts';
import {
  BOOKMARK_KIND,
  BOOKMARK_LABEL,
  type BookmarkValue,
  bookmarkedRoom,
  bookmarkPlace,
  bookmarkTags,
  liesAhead,
  readBookmarkText,
  secondOf,
  writeBookmark,
} from './bookmark-record.ts';
import { BookmarkStore, type KnownBookmark, type QueuedBookmark } from './bookmark-store.ts';
import { createEventOpener } from './event-opener.ts';
import { followEvents } from './follow-events.ts';
import { createUnfinishedWork } from './unfinished-work.ts';

/** Keeps the rooms of an account on its relays, sealed to its own key, and brings them to this device. */
export interface RoomBookmarks {
  /** Looks for the account's rooms, and goes on listening. */
  start(): void;
  /** Tells the account of a room that was joined here, or changed. Does nothing when the account knows all of it. */
  save(room: Pick<SavedRoom, 'roomId'>): void;
  /** Takes the room from all devices of the person. */
  remove(roomId: string): void;
  /** Sends what is queued. When nothing is, looks for the rooms once more. */
  retry(): void;
  /** Tries again at once, because there may be a connection again. */
  wake(): void;
  close(): void;
}

type AccountRelays = Pick<Transport, 'publish' | 'subscribe' | 'connected' | 'onConnection'>;

export type RoomBookmarksNeeds = {
  /** The account's own records. */
  readonly records: PersonStore;
  readonly signer: Pick<Signer, 'pubkey' | 'signEvent' | 'nip44'>;
  /** The account's relays. Null while it may not use public ones: what happens meanwhile is sent later. */
  readonly transport: AccountRelays | null;
  readonly clock: Clock;
  /** What this device keeps of the account's rooms. */
  readonly rooms: AccountRooms;
  /** Called when the list of rooms has changed. */
  changed(): void;
  say(status: Status): void;
};

const NO_RELAYS: AccountRelays = {
  publish: async () => Promise.reject(new Error(SYNC.paused.text)),
  subscribe: () => () => {},
};

export function createRoomBookmarks(needs: RoomBookmarksNeeds): RoomBookmarks {
  const { signer, clock, rooms, say } = needs;
  const { pubkey, nip44 } = signer;
  const isPaused = needs.transport === null;
  const transport = needs.transport ?? NO_RELAYS;
  const bookmarks = new BookmarkStore(needs.records, pubkey);
  /** The latest second that the relays hold for each place. */
  const onRelays = new Map<string, number>();
  /** The newest event for each place, also from a copy. */
  const newest = new Map<string, NostrEvent>();
  const terms = { account: pubkey, subject: 'rooms' } as const;
  const copies = isPaused
    ? null
    : createAccountCopies({ account: pubkey, records: needs.records, bookmarks, transport, clock });
  const unfinished = createUnfinishedWork(clock);
  /** Events that were signed but not kept, because the disk is full: the signer is not to be asked every minute. */
  const signed = new WeakMap<QueuedBookmark, NostrEvent>();
  let isClosed = false;
  let isWriting = false;
  /** Whether all that the relays hold has arrived. Some may still have to be opened. */
  let isDelivered = false;
  let isLookedUp = false;
  /** No relay that is there owes its answer, or holds more than it gives at once. */
  let isWhole = false;
  /** Whether lost bookmarks are put back although the relays have given none, and may be out of reach. */
  let isRestoreAsked = false;
  let unsubscribe = () => {};
  let waitsForRelays = false;
  const stopHearing = transport.onConnection?.(() => {
    if (!waitsForRelays || !transport.connected) return;
    waitsForRelays = false;
    void write();
  });

  const opener = createEventOpener({
    decrypt: async (content) => {
      if (!nip44) throw new Error('this signer does not decrypt');
      return nip44.decrypt(pubkey, content);
    },
    onOpened: (event, text) => unfinished.try(event.id, () => take(event, text)),
    onRefused: () => !isClosed && say(SYNC.refused),
    onIdle() {
      finishLookup();
      noteHeard();
    },
  });

  function lookUp(): void {
    if (isPaused || !nip44) {
      say(isPaused ? SYNC.paused : SYNC.cannotEncrypt);
      return;
    }
    say(bookmarks.nextQueued() ? SYNC.stillQueued : SYNC.looking);
    unsubscribe();
    onRelays.clear();
    newest.clear();
    for (const { known } of bookmarks.all()) if (known) note(known.event);
    copies?.forget();
    isDelivered = false;
    isLookedUp = false;
    isWhole = false;
    unsubscribe = followEvents({
      transport,
      filter: { kinds: [BOOKMARK_KIND], authors: [pubkey], '#l': [BOOKMARK_LABEL] },
      beside: copiesFilter(terms),
      onEvent: receive,
      onAnswer(isAll, hasMore) {
        newest.forEach(hear);
        if (hasMore) return;
        isDelivered = true;
        isWhole ||= isAll;
        finishLookup();
        noteHeard();
      },
    });
  }

  /** A signer that sleeps may not have opened the word of a removal. */
  function noteHeard(): void {
    if (isClosed || !isWhole || !isLookedUp || opener.isBusy || opener.hasFailures) return;
    unfinished.try('heard', () => noteAccountHeard(needs.records, pubkey, nowSeconds(clock)));
  }

  function finishLookup(): void {
    if (isClosed || isLookedUp || !isDelivered || opener.isBusy) return;
    isLookedUp = true;
    unfinished.try('look-up', () => {
      bookmarks.look();
      // a bookmark that did not open may be the one of a room that is offered here, or say that it was forgotten
      if (!opener.hasFailures) for (const room of rooms.list()) offer(room);
      for (const value of bookmarks.values()) complete(value);
      void repeat();
      copies?.renew();
    });
    if (bookmarks.nextQueued()) void write();
    else say(opener.hasFailures ? SYNC.someUnread : upToDate(bookmarks.rooms));
  }

  function receive(event: NostrEvent): void {
    if (isClosed) return;
    const place = bookmarkPlace(event, pubkey);
    if (place === null) {
      receiveCopy(event);
      return;
    }
    onRelays.set(place, Math.max(event.created_at, onRelays.get(place) ?? 0));
    note(event);
    hear(event);
  }

  /** Strangers and other devices may copy what is outdated. The signer is asked to open only the newest of all copies. */
  function receiveCopy(copy: NostrEvent): void {
    const news = eventsInCopy(copy, terms, isNews);
    copies?.hear(copy, news);
    for (const event of news) {
      note(event);
      if (isDelivered) hear(event);
    }
  }

  function isNews(event: NostrEvent): boolean {
    const place = bookmarkPlace(event, pubkey);
    const last = newest.get(place ?? '');
    return place !== null && (!last || isNewer(event, last));
  }

  function note(event: NostrEvent): void {
    if (isNews(event)) newest.set(tagValue(event, 'd') ?? '', event);
  }

  function hear(event: NostrEvent): void {
    const isOf = (kept: KnownBookmark | QueuedBookmark | null) => kept?.event?.id === event.id;
    const queued = bookmarks.all().find((each) => isOf(each.queued))?.queued;
    if (queued) unfinished.try(event.id, () => accept(queued, event));
    else if (event.content !== '' && !bookmarks.all().some(({ known }) => isOf(known))) opener.open(event);
  }

  function take(event: NostrEvent, text: string): void {
    // an event that lies ahead waits, since this clock may be behind
    if (liesAhead({ at: event.created_at * 1000 }, nowSeconds(clock))) {
      unfinished.later(event.id, () => take(event, text));
      return;
    }
    const value = readBookmarkText(text, event.created_at, nowSeconds(clock));
    if (isClosed || !value) return;
    const { roomId } = value;
    const { known, queued: last, isApplied } = bookmarks.of(roomId);
    if (!known || isNewer(event, known.event)) {
      const queued = last && inTime(last);
      const isOvertaken =
        queued && (queued.event ? isNewer(event, queued.event) : event.created_at >= secondOf(queued.value));
      const left = isOvertaken ? null : queued;
      bookmarks.put(roomId, { known: { value, event }, queued: left, isApplied: isApplied && left !== null });
    }
    // another window may have ended before it applied the change
    apply(roomId);
    const now = bookmarks.value(roomId);
    // an older bookmark counts, too: it may be the last that has the owner's key
    if (now?.room && value.room) rooms.keys.join(roomId, value.room, { secret: null, owner: value.owner });
    if (now && isLookedUp) complete(now);
    if (!bookmarks.nextQueued()) say(SYNC.loaded);
  }

  const inTime = (queued: QueuedBookmark): QueuedBookmark =>
    liesAhead(queued.value, nowSeconds(clock)) ? bookmarks.dateAnew(queued, clock.nowMs()) : queued;

  /** Brings this device's list up to date. */
  function apply(roomId: string): void {
    unfinished.try(`list ${roomId}`, () => {
      const value = bookmarks.value(roomId);
      if (!value || bookmarks.of(roomId).isApplied) return;
      if (value.room) rooms.put(roomId, value.room, value);
      else rooms.drop(roomId);
      bookmarks.put(roomId, { isApplied: true });
      needs.changed();
    });
  }

  function saveNow(roomId: string, at: number): void {
    const room = loadSavedRoom(rooms.recordsOf(roomId), roomId);
    if (!room) return;
    const { link } = room;
    const before = bookmarks.value(roomId);
    const next = bookmarkOf(rooms.claim(room), before);
    // only what the person has chosen now may overrule what they chose elsewhere since
    if (before?.room?.link !== link) queue(next, at);
    else if (whatMatters(before) !== whatMatters(next)) queue(next);
  }

  /** Tells the account of a room that it does not know, since the program may have ended after the person joined it. */
  function offer(room: SavedRoom): void {
    const known = bookmarks.value(room.roomId);
    if (room.joinedAs !== pubkey || room.link === known?.room?.link) return;
    queue(bookmarkOf(room, known), (room.joinedAt ?? 0) * 1000);
  }

  /** Adds the keys that only this device has. */
  function complete(before: BookmarkValue): void {
    if (!before.room) return;
    const next = { ...before, ...rooms.keys.join(before.roomId, before.room, before) };
    if (whatMatters(before) !== whatMatters(next)) queue(next);
  }

  function bookmarkOf(saved: SavedRoom, before: BookmarkValue | null): Omit<BookmarkValue, 'at'> {
    const { roomId } = saved;
    const room = bookmarkedRoom(saved);
    const { secret = null, owner = null } = before ?? {};
    return { roomId, room, ...rooms.keys.join(roomId, room, { secret, owner }) };
  }

  /** Queues a change. Without a time, it adds to what the account knows, and overrules nothing else. */
  function queue(value: Omit<BookmarkValue, 'at'>, atMs?: number): void {
    bookmarks.queue(value, atMs);
    apply(value.roomId);
    void write();
  }

  /** Gives relays all bookmarks again: they lose events, and a person adds relays that never had them. */
  async function repeat(): Promise<void> {
    // relays of which none has answered in full may only be out of reach
    if (onRelays.size === 0 && !isWhole && !isRestoreAsked) return;
    isRestoreAsked = false;
    const events = bookmarks.all().flatMap(({ known, queued }) => (known && !queued ? known.event : []));
    const isLost = (event: NostrEvent) => (onRelays.get(tagValue(event, 'd') ?? '') ?? 0) < event.created_at;
    const held = events.filter((event) => !isLost(event));
    const refused: NostrEvent[] = [];
    let back = 0;
    for (const event of events.filter(isLost)) {
      if (await give(event)) back += 1;
      else refused.push(event);
    }
    if (back > 0 && !isClosed) say(putBack(back, bookmarks.rooms));
    await copies?.carry(refused);
    for (const event of held) await give(event);
  }

  /** Gives whether a relay took the bookmark. */
  const give = async (event: NostrEvent): Promise<boolean> =>
    !isClosed &&
    transport.connected !== false &&
    transport.publish(event).then(
      () => true,
      () => false,
    );

  async function write(): Promise<void> {
    if (isClosed || isPaused || isWriting || !bookmarks.nextQueued()) return;
    if (!nip44) {
      say(SYNC.savedHereOnly);
      return;
    }
    isWriting = true;
    try {
      for (let next = bookmarks.nextQueued(); next; next = bookmarks.nextQueued()) {
        say(SYNC.saving);
        await send(next.value.roomId, nip44);
        if (isClosed) return;
      }
      say(SYNC.accepted);
    } catch (error) {
      console.warn('The room bookmarks could not be sent:', error);
      if (!isClosed) say(SYNC.notConfirmed);
    } finally {
      isWriting = false;
    }
  }

  async function send(roomId: string, encryption: NonNullable<Signer['nip44']>): Promise<void> {
    const waiting = bookmarks.of(roomId).queued;
    // another window has sent the change meanwhile
    if (!waiting) return;
    const queued = inTime(waiting);
    const event = queued.event ?? signed.get(queued) ?? (await sign(queued, encryption));
    signed.set(queued, event);
    // the person may have changed the room again, or gone, while the signer asked them
    if (isClosed || bookmarks.of(roomId).queued !== waiting) return;
    const next = { ...queued, event };
    try {
      bookmarks.put(roomId, { queued: next });
      await transport.publish(event).catch(async (error) => {
        if (transport.connected === false || !(await copies?.carry([event]))) throw error;
      });
      if (!isClosed) accept(next, event);
    } catch (error) {
      // without a relay, the next connection starts the next try; after a refusal it does not, or the signer would ask the person
      // again and again
      waitsForRelays = transport.connected === false;
      if (!waitsForRelays) unfinished.later('sending', () => void write());
      throw error;
    }
  }

  async function sign(
    { value, place }: QueuedBookmark,
    { encrypt }: NonNullable<Signer['nip44']>,
  ): Promise<NostrEvent> {
    const content = await encrypt(pubkey, JSON.stringify(writeBookmark(value)));
    const wanted = { kind: BOOKMARK_KIND, created_at: secondOf(value), tags: bookmarkTags(place), content };
    return signExactly(signer, wanted, 'signer changed bookmark');
  }

  /** Notes that a relay has the change. */
  function accept({ value }: QueuedBookmark, event: NostrEvent): void {
    const { known, queued } = bookmarks.of(value.roomId);
    const isNews = !known || isNewer(event, known.event);
    bookmarks.put(value.roomId, {
      known: isNews ? { value, event } : known,
      queued: queued?.event?.id === event.id ? null : queued,
    });
  }

  return {
    start() {
      // the program may have ended before it had applied all changes
      for (const { roomId } of bookmarks.unapplied()) apply(roomId);
      lookUp();
    },
    save({ roomId }) {
      const at = clock.nowMs();
      unfinished.try(`change ${roomId}`, () => saveNow(roomId, at));
    },
    remove(roomId) {
      const at = clock.nowMs();
      unfinished.try(`change ${roomId}`, () => queue({ roomId, room: null, secret: null, owner: null }, at));
    },
    retry() {
      if (isClosed) return;
      if (bookmarks.nextQueued() && !isPaused) return void write();
      opener.forgetFailures();
      isRestoreAsked = true;
      lookUp();
    },
    wake: () => void write(),
    close() {
      isClosed = true;
      unfinished.close();
      copies?.close();
      stopHearing?.();
      unsubscribe();
    },
  };
}

/** The part of a bookmark that other devices have to know. That a room was opened again is no news for them. */
function whatMatters({ room, secret, owner }: Pick<BookmarkValue, 'room' | 'secret' | 'owner'>): string {
  if (!room) return '';
  const { link, name, chatLabel, endsAt, destruct } = room;
  return JSON.stringify([link, name, chatLabel, endsAt, destruct, secret, owner]);
}
