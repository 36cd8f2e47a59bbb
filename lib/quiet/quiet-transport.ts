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
 * A quiet room, as its relays see it: from each device one wrap in five minutes, all of one size, none of which has anything to
 * do with another. What people say is in some of them:
 *
 *   padded-wrap.ts       one wrap
 *   drop-keys.ts         to whom it is addressed: a new key for each
 *   own-drop-keys.ts     those to which this device may send
 *   posting.ts           when it does
 *   drop-key-table.ts    those to which anybody in the room may have sent
 *   drop-reader.ts       finds their wraps on the relays
 */

export type QuietRoomNeeds = Pick<PostingNeeds, 'kept' | 'keep'> &
  Pick<OwnDropKeysNeeds, 'participant' | 'isPaired' | 'random' | 'reserved' | 'isOwnDevice'> & {
    readonly policy: RoomPolicy;
    readonly clock: Clock;
  };

/** Carries what is said. Who is here, calls and changes of the key go as in any other room. */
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
  /** On which programs tell each other what they do. */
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

  /** Of what has been heard, as a relay would give it. */
  function stored(filter: Filter): readonly NostrEvent[] {
    const found = [...heard.values()].filter((event) => matchesAny([filter], event));
    return found.sort((a, b) => b.created_at - a.created_at).slice(0, filter.limit);
  }

  return {
    publish: (event) => (event.kind === KINDS.CHAT ? posting.publish(event) : inner.publish(event)),
    subscribe(filters, onEvent, onStoredEnd, urgency, wants) {
      const quiet = filters.filter(({ kinds }) => kinds?.includes(KINDS.CHAT));
      const open = filters.flatMap((filter) => withoutChat(filter) ?? []);
      if (quiet.length === 0) return inner.subscribe(filters, onEvent, onStoredEnd, urgency, wants);

      const own = { filters: quiet, onEvent };
      listening.add(own);
      for (const event of new Set(quiet.flatMap(stored))) onEvent(event, undefined, true);
      let stopOpen = () => {};
      const openAnswer = new Promise<void>((resolve) => {
        if (open.length > 0) stopOpen = inner.subscribe(open, onEvent, () => resolve(), urgency, wants);
        else resolve();
      });
      // nobody can tell since when all is here: what was written long ago may leave only now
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

/** What may be asked of relays. Null when nothing is left. */
function withoutChat(filter: Filter): Filter | null {
  const { kinds } = filter;
  const others = kinds?.filter((kind) => kind !== KINDS.CHAT);
  return others?.length === 0 ? null : { ...filter, ...(others && { kinds: others }) };
}
