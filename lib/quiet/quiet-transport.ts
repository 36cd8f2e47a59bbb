import { CONTROL_CHANNEL } from '../chat/logo-image.ts';
import { wipe } from '../crypto/bytes.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { type Filter, type NostrEvent, tagValue } from '../nostr/event.ts';
import { matchesAny } from '../nostr/filter.ts';
import { createSlices } from '../nostr/slices.ts';
import type { Transport } from '../nostr/transport.ts';
import { RecentMap } from '../recent-map.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveChannel } from '../room/room-keys.ts';
import { createDropKeyTable, hourOf } from './drop-key-table.ts';
import { deadDropKey } from './drop-keys.ts';
import { createDropReader } from './drop-reader.ts';
import { COUNTERS_A_PERSON, createOwnDropKeys, type OwnDropKeysNeeds } from './own-drop-keys.ts';
import { checkQuietSize, createPosting, type PostingNeeds } from './posting.ts';

/*
 * In a quiet room, relays see one wrap from each device in five minutes. All have the same size, and nothing shows which of them
 * belong together. Some of them contain the members' messages:
 *
 *   padded-wrap.ts       makes and opens one wrap
 *   drop-keys.ts         derives the key to which a wrap is addressed, a new one for each
 *   own-drop-keys.ts     chooses the keys to which this device sends
 *   posting.ts           sends the wraps on time
 *   drop-key-table.ts    has the keys to which other members may have sent
 *   drop-reader.ts       finds their wraps on the relays
 */

export type QuietRoomNeeds = Pick<PostingNeeds, 'kept' | 'keep'> &
  Pick<OwnDropKeysNeeds, 'participant' | 'isPaired' | 'random' | 'reserved' | 'isOwnDevice'> & {
    readonly policy: RoomPolicy;
    readonly clock: Clock;
  };

/** Only messages are hidden in this way. Presence, calls and rekeys travel as in any other room. */
export type QuietTransport = Required<Transport>;

type Listening = { readonly filters: readonly Filter[]; readonly onEvent: Parameters<Transport['subscribe']>[1] };

/** How far back the room can be read from relays. */
const HOURS_BACK = 2 * 24;
const MOST_HEARD = 8192;
const LOOK_MS = 60_000;

export function openQuietRoomTransport(inner: Transport, needs: QuietRoomNeeds): QuietTransport {
  const { policy, participant, isPaired, clock, random, reserved, isOwnDevice, kept } = needs;
  const { quiet, members } = policy;
  if (!quiet || !members) throw new Error('not a quiet room: the policy needs quiet and a members list');
  const heard = new RecentMap<string, NostrEvent>(MOST_HEARD);
  const listening = new Set<Listening>();
  const inSlices = createSlices(clock);
  /** The stream of the control channel. */
  let controlStream = '';
  let stopLooking = () => {};

  const table = createDropKeyTable({
    members: [...new Set([...members, participant])],
    counters: COUNTERS_A_PERSON,
    hoursBack: HOURS_BACK,
    inSlices,
  });
  const keys = createOwnDropKeys({
    participant,
    isPaired,
    used: kept?.used,
    random,
    reserved,
    isOwnDevice,
    hoursBack: HOURS_BACK,
  });
  const reader = createDropReader({
    line: inner,
    clock,
    table,
    inSlices,
    secondsBack: HOURS_BACK * 60 * 60,
    take(event, isStored, place) {
      if (event.kind !== KINDS.CHAT) return;
      if (place.sender === participant) keys.saw(place, event);
      if (heard.has(event.id)) return;
      heard.set(event.id, event);
      for (const { filters, onEvent } of [...listening]) {
        if (matchesAny(filters, event)) onEvent(event, undefined, isStored);
      }
    },
  });
  const posting = createPosting({
    clock,
    random,
    keys,
    kept,
    keep: needs.keep,
    send: (wrap) => inner.publish(wrap),
    isReady: () => reader.isReady,
    canWait: (event) => tagValue(event, 'd') === controlStream,
  });

  function lookAtTime(): void {
    table.refresh(hourOf(nowSeconds(clock)));
    stopLooking = clock.later(lookAtTime, LOOK_MS);
  }

  /** The matching events that were received, as a relay would return them. */
  function stored(filter: Filter): readonly NostrEvent[] {
    const found = [...heard.values()].filter((event) => matchesAny([filter], event));
    return found.sort((a, b) => b.created_at - a.created_at).slice(0, filter.limit);
  }

  return {
    publish: (event) => (event.kind === KINDS.CHAT ? posting.publish(event) : inner.publish(event)),
    subscribe(filters, onEvent, onStoredEnd, terms) {
      const quiet = filters.filter(({ kinds }) => kinds?.includes(KINDS.CHAT));
      const open = filters.flatMap((filter) => withoutChat(filter) ?? []);
      if (quiet.length === 0) return inner.subscribe(filters, onEvent, onStoredEnd, terms);

      const own = { filters: quiet, onEvent };
      listening.add(own);
      for (const event of new Set(quiet.flatMap(stored))) onEvent(event, undefined, true);
      let stopOpen = () => {};
      const openAnswer = new Promise<void>((resolve) => {
        if (open.length > 0)
          stopOpen = inner.subscribe(open, onEvent, () => resolve(), { urgency: terms?.urgency, wants: terms?.wants });
        else resolve();
      });
      // it is unknown since when everything is here, because an old message may leave only now
      void Promise.all([reader.firstAnswer, openAnswer]).then(() => listening.has(own) && onStoredEnd?.());
      return () => {
        listening.delete(own);
        stopOpen();
      };
    },
    rekey(key, before) {
      const material = deadDropKey(key);
      controlStream = deriveChannel({ id: '', key }, CONTROL_CHANNEL).id;
      wipe(key);
      posting.rekey();
      keys.rekey(material);
      table.rekey(material, before, hourOf(nowSeconds(clock)));
      stopLooking();
      lookAtTime();
      reader.readAgain();
    },
    hold: posting.hold,
    checkSize: (event) => event.kind === KINDS.CHAT && checkQuietSize(event),
    secondsUntil: posting.secondsUntil,
    get closed() {
      return inner.closed === true;
    },
    get connected() {
      return inner.connected !== false;
    },
    onConnection: (listener) => inner.onConnection?.(listener) ?? (() => {}),
    describe: () => inner.describe?.() ?? [],
    close() {
      stopLooking();
      posting.close();
      reader.close();
      table.close();
      inner.close();
    },
  };
}

/** The part of the filter that relays may see. Null when nothing is left. */
function withoutChat(filter: Filter): Filter | null {
  const { kinds } = filter;
  const others = kinds?.filter((kind) => kind !== KINDS.CHAT);
  return others?.length === 0 ? null : { ...filter, ...(others && { kinds: others }) };
}
