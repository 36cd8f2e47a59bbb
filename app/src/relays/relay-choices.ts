import { isHexKey, isRecord } from '../../../lib/check.ts';
import { EARLIER_RELAYS } from '../../../lib/config/endpoints.ts';
import { checkRelayList, cleanRelayUrls, MAX_POOL_RELAYS } from '../../../lib/nostr/relay-url.ts';
import type { RelayDescription } from '../../../lib/nostr/transport.ts';
import { isRoomRelayList } from '../../../lib/room/invitations/relay-and-storage-lists.ts';
import type { DeviceStore } from '../records/stores.ts';
import { KeptEntries } from './kept-entries.ts';

/**
 * Whom relays are chosen for: `default` (the person's own), `room:<id>`, `lookup:<invitation id>` or another purpose.
 * `inherited:<room id>` keeps the defaults of the moment in which a room was made here; no pool is asked for under it.
 */
export type RelayScope = string;

/** A relay that a link or an invitation names: its address, or what it is for as well. */
export type RelayHint = string | RelayDescription;

/** The relays on which all members of a room meet. */
export type RoomRelays = { readonly c: readonly string[]; readonly signed: boolean };

/** `fixed` comes from the room's link or its owner, `added` is what the room announces. */
export type NamedRoomRelays = {
  readonly fixed?: readonly string[];
  /** The owner has signed `fixed`. */
  readonly signed?: boolean;
  readonly added?: readonly unknown[];
};

const MOST_SAVED = 8;
const MOST_ADDED = 8;
const SAVED_SCOPE = /^(default|(room|inherited):[0-9a-f]{64})$/;

/** Which relays are for what: what the person chose, what their rooms agreed on, and what is built in. It knows no network. */
export class RelayChoices {
  readonly #builtIn: readonly RelayDescription[];
  readonly #chosen: KeptEntries<readonly RelayDescription[]>;
  readonly #fixed: KeptEntries<RoomRelays>;
  /** What rooms announced to their members since the page opened. */
  readonly #added = new Map<string, readonly string[]>();
  readonly #onChange: (scope?: RelayScope) => void;

  /** `onChange` is told the scope that may have other relays now; without one, any may. */
  constructor(store: DeviceStore, builtIn: readonly string[], onChange: (scope?: RelayScope) => void) {
    this.#onChange = onChange;
    // without any, the person can still name some
    this.#builtIn = builtIn.length > 0 ? checkRelayList(builtIn) : [];
    this.#chosen = new KeptEntries(store, 'quendle.relays.v1', readRelayList);
    this.#fixed = new KeptEntries(store, 'quendle.room-relays-fixed.v1', readRoomRelays);
  }

  /** All relays that are used for the scope. Throws what is wrong with the hints. */
  effective(scope: RelayScope, hints: readonly RelayHint[] = []): readonly RelayDescription[] {
    const shared = this.sharedRelays(roomOf(scope));
    const others = this.#ownList(scope, hints).filter(({ url }) => !shared.includes(url));
    const all = [...shared.map((url) => ({ url, read: true, write: true })), ...others].slice(0, MAX_POOL_RELAYS);
    return withoutRetired(all, shared);
  }

  /** The relays that keep a room’s messages. The hints are those of its link. */
  meetingRelays(roomId: string, hints: readonly string[]): readonly string[] {
    return this.effective(`room:${roomId}`, hints).flatMap(({ url, write }) => (write ? url : []));
  }

  /** The relays of a scope that the person can change: all but those that the room brings along. */
  personal(scope: RelayScope, hints: readonly RelayHint[] = []): readonly RelayDescription[] {
    return withoutRetired(this.#ownList(scope, hints), []);
  }

  /** Keeps the person's choice. Throws the sentence that is shown. */
  save(scope: RelayScope, entries: readonly unknown[]): void {
    this.#keep(scope, entries);
    this.#onChange();
  }

  #keep(scope: RelayScope, entries: readonly unknown[]): void {
    checkSavedScope(scope);
    const relays = checkRelayList(entries).map(({ url, read, write }) => ({ url, read, write }));
    if (relays.length > MOST_SAVED) throw new Error(`use at most ${MOST_SAVED} relays`);
    if (!canReadAndWrite(relays)) {
      throw new Error(
        'Keep at least one readable relay and one writable relay so the room can receive and send messages.',
      );
    }
    this.#chosen.set(scope, relays);
  }

  /** Fixes the defaults of this moment for a room that is made here: it stays on them when they change later. */
  inheritDefaults(scope: RelayScope): void {
    const roomId = roomOf(scope);
    if (!isHexKey(roomId)) throw new Error('No room is selected');
    this.#keep(`inherited:${roomId}`, this.effective('default').slice(0, MOST_SAVED));
    this.#onChange(scope);
  }

  roomRelays(roomId: string): RoomRelays | null {
    return isHexKey(roomId) ? this.#fixed.get(roomId) : null;
  }

  /** The fixed relays of a room, then those that it announced. */
  sharedRelays(roomId: string): readonly string[] {
    return [...new Set([...(this.roomRelays(roomId)?.c ?? []), ...(this.#added.get(roomId) ?? [])])];
  }

  /** True when the room's members meet on other relays now, or the list is a signed one now. */
  setRoomRelays(roomId: string, { fixed, signed = false, added }: NamedRoomRelays): boolean {
    if (!isHexKey(roomId)) return false;
    const before = this.sharedRelays(roomId).join();
    const isFixedAnew = fixed !== undefined && this.#fix(roomId, fixed, signed);
    if (added) this.#added.set(roomId, cleanRelayUrls(added).slice(0, MOST_ADDED));
    const isChanged = this.sharedRelays(roomId).join() !== before;
    if (isChanged) this.#onChange(`room:${roomId}`);
    return isChanged || isFixedAnew;
  }

  /**
   * A list that the room's owner signed replaces any other; one that only a link named never replaces anything. True when it
   * is another list now.
   */
  #fix(roomId: string, fixed: readonly string[], signed: boolean): boolean {
    const known = this.roomRelays(roomId);
    if (!isRoomRelayList(fixed) || (known && (!signed || (known.signed && known.c.join() === fixed.join()))))
      return false;
    const relays = { c: [...fixed], signed };
    try {
      this.#fixed.set(roomId, relays);
    } catch (error) {
      console.warn('The relays of a room could not be kept and hold until this window closes:', error);
      this.#fixed.hold(roomId, relays);
    }
    return true;
  }

  /** Open connections stay as they are. */
  forgetRoom(roomId: string): void {
    if (!isHexKey(roomId)) return;
    this.#added.delete(roomId);
    try {
      this.#fixed.delete(roomId);
      for (const kind of ['room', 'inherited']) this.#chosen.delete(`${kind}:${roomId}`);
    } catch (error) {
      console.warn('The relays of a room could not be forgotten:', error);
    }
  }

  #ownList(scope: RelayScope, hints: readonly RelayHint[]): readonly RelayDescription[] {
    const chosen = this.#chosen.get(scope);
    if (chosen) return chosen;
    const inherited = this.#chosen.get(`inherited:${roomOf(scope)}`);
    if (hints.length === 0) return inherited ?? this.#chosen.get('default') ?? this.#builtIn;
    const named = checkRelayList(withThird(hints.slice(0, MAX_POOL_RELAYS)));
    return named.map((relay) => inherited?.find(({ url }) => url === relay.url) ?? relay);
  }
}

export function checkSavedScope(scope: RelayScope): void {
  if (!SAVED_SCOPE.test(scope)) throw new Error('No room is selected');
}

/** The room's id in `room:<id>`, else an empty text. */
export const roomOf = (scope: RelayScope): string => (scope.startsWith('room:') ? scope.slice('room:'.length) : '');

const canReadAndWrite = (relays: readonly RelayDescription[]): boolean =>
  relays.some(({ read }) => read) && relays.some(({ write }) => write);

/** Links of an earlier version name two relays where that version came to use three. */
function withThird(hints: readonly RelayHint[]): readonly RelayHint[] {
  const both = cleanRelayUrls(
    hints.map((hint) => (typeof hint === 'string' || (hint.read && hint.write) ? urlOf(hint) : null)),
  );
  const isPair = hints.length === 2 && EARLIER_RELAYS.pair.every((url) => both.includes(url));
  return isPair ? [...hints, EARLIER_RELAYS.third] : hints;
}

const urlOf = (hint: RelayHint): string => (typeof hint === 'string' ? hint : hint.url);

/** Unless it would leave the person, or the room, without a relay to meet on. */
function withoutRetired(relays: readonly RelayDescription[], shared: readonly string[]): readonly RelayDescription[] {
  const retired: readonly string[] = EARLIER_RELAYS.retired;
  const rest = relays.filter(({ url }) => !retired.includes(url));
  const keepsRoom = shared.length === 0 || rest.some(({ url }) => shared.includes(url));
  return canReadAndWrite(rest) && keepsRoom ? rest : relays;
}

function readRelayList(value: unknown): readonly RelayDescription[] | null {
  if (!Array.isArray(value)) return null;
  try {
    return checkRelayList(value);
  } catch {
    return null;
  }
}

function readRoomRelays(value: unknown): RoomRelays | null {
  return isRecord(value) && isRoomRelayList(value.c) ? { c: value.c, signed: value.signed === true } : null;
}
