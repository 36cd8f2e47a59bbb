import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { LockIfFree } from '../../../../lib/flow/lock.ts';
import type { Participant, RoomCall } from '../../../../lib/session/people-view.ts';
import type { CallNews } from '../../notifications/call-news.ts';
import type { RingSound } from '../../notifications/chime.ts';
import type { Deliver } from '../../notifications/deliver.ts';
import { callNotice } from '../../notifications/notice-text.ts';
import type { WindowCall } from '../window-call.ts';
import { createRingDecider, RING_SECONDS, type RingDecider } from './ring-decider.ts';

/** Tells the person that somebody calls, wherever they look, until the call is answered or a minute old. */
export type IncomingCalls = {
  /** How it stands with the call in an open room. */
  follow(roomId: string, news: CallNews | null): void;
  /** All calls in rooms that are not open. A room on its way to the screen goes on ringing. */
  followOthers(calls: readonly CallNews[], isOpen: (roomId: string) => boolean): void;
  isRinging(roomId: string): boolean;
  /** The calls that are heard, and that no room on screen shows. */
  readonly elsewhere: readonly CallNews[];
  /** The room shows its calls itself, until the end that this gives is called. */
  shownInRoom(roomId: string): () => void;
  /** The person comes, and their room is on its way to the screen. */
  answer(roomId: string): void;
  /** Gives once whether the person has answered before the room was in sight. */
  takeAnswer(roomId: string): boolean;
  /** The person has seen it, and does not come. */
  dismiss(roomId: string): void;
  /** It begins to ring somewhere, is answered, or ends. */
  onChange(listener: () => void): () => void;
};

export type IncomingCallsNeeds = {
  readonly clock: Clock;
  readonly person: Pick<Life, 'onClose'>;
  readonly windowCall: Pick<WindowCall, 'isOn' | 'onChange'>;
  /** Whether the person wants to be told what happens in the room. */
  isHeard(roomId: string): boolean;
  /** Told when they have chosen anew. */
  onHeard(listener: () => void): () => void;
  readonly deliver: Pick<Deliver, 'alert' | 'takeBack'>;
  readonly sound: RingSound;
  readonly lockIfFree: LockIfFree;
  /** To the other windows of the program. */
  readonly channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener' | 'close'>;
};

const BETWEEN_RINGS_MS = 3000;

/** Whoever calls again and again is seen in the room, and heard no more for a while. */
const MOST_UNANSWERED = 3;
const UNANSWERED_MS = 30 * 60_000;

type CalledRoom = {
  readonly decider: RingDecider;
  /** When it was heard ringing since the person was last on a call there. */
  heardAt: readonly number[];
  ring: { readonly life: Life; readonly news: CallNews; readonly isHeard: boolean } | null;
};

export function createIncomingCalls(needs: IncomingCallsNeeds): IncomingCalls {
  const { clock, person, windowCall, isHeard, deliver, sound, lockIfFree, channel } = needs;
  const changes = createListeners('incoming calls');
  const rooms = new Map<string, CalledRoom>();
  const inSight = new Set<string>();
  let answered: string | null = null;

  function end(roomId: string): void {
    const room = rooms.get(roomId);
    if (!room?.ring) return;
    void room.ring.life.close();
    room.ring = null;
    if (answered === roomId) answered = null;
    changes.tell();
  }

  function endAll(): void {
    for (const roomId of rooms.keys()) end(roomId);
  }

  function follow(roomId: string, news: CallNews | null): void {
    const room = rooms.get(roomId) ?? { decider: createRingDecider(), heardAt: [], ring: null };
    rooms.set(roomId, room);
    if (news?.isAnswered) room.heardAt = [];
    const isBusy = windowCall.isOn || news?.isAnswered === true;
    const decision = room.decider.update(news?.call.id ?? null, isBusy, clock.steadyMs());
    if (decision === 'stop') end(roomId);
    if (decision === 'ring' && news) begin(room, news);
  }

  function begin(room: CalledRoom, news: CallNews): void {
    const { roomId, seconds } = news;
    end(roomId);
    if (seconds >= RING_SECONDS) return;
    const ring = createLife();
    ring.onClose(clock.later(() => end(roomId), (RING_SECONDS - seconds) * 1000));
    const now = clock.steadyMs();
    const lately = room.heardAt.filter((at) => now - at < UNANSWERED_MS);
    const rings = isHeard(roomId) && lately.length < MOST_UNANSWERED;
    room.ring = { life: ring, news, isHeard: rings };
    if (rings) {
      room.heardAt = [...lately, now];
      ring.onClose(needs.onHeard(() => isHeard(roomId) || end(roomId)));
      // each window of the program hears of the call
      lockIfFree(`quendle.ring.${roomId}.${news.call.id}`, () => beHeard(ring, news)).catch((error) =>
        console.warn('A call did not ring:', error),
      );
    }
    changes.tell();
  }

  /** Resolves when it rings no longer. */
  async function beHeard(ring: Life, { roomId, title, call, nameOf }: CallNews): Promise<void> {
    if (!ring.current()) return;
    const [caller] = byArrival(call);
    const notice = callNotice({ roomId, title }, call.id, caller ? nameOf(caller.participant) : 'Somebody');
    ring.onClose(() => deliver.takeBack(notice.tag));
    deliver.alert(notice, roomId);
    void sound.ring();
    ring.onClose(every(clock, BETWEEN_RINGS_MS, () => (isHeard(roomId) ? void sound.ring() : end(roomId))));
    await new Promise<void>((resolve) => ring.onClose(resolve));
  }

  channel.addEventListener('message', ({ data }) => typeof data === 'string' && end(data));
  person.onClose(windowCall.onChange(() => windowCall.isOn && endAll()));
  person.onClose(() => {
    endAll();
    channel.close();
  });
  return {
    follow,
    followOthers(calls, isOpen) {
      for (const news of calls) if (!isOpen(news.roomId)) follow(news.roomId, news);
      const called = new Set(calls.map(({ roomId }) => roomId));
      for (const [roomId, { ring }] of rooms) if (ring && !called.has(roomId) && !isOpen(roomId)) follow(roomId, null);
    },
    isRinging: (roomId) => Boolean(rooms.get(roomId)?.ring),
    get elsewhere() {
      const ringing = [...rooms.values()].flatMap(({ ring }) => (ring?.isHeard ? ring.news : []));
      return ringing.filter(({ roomId }) => roomId !== answered && !inSight.has(roomId));
    },
    shownInRoom(roomId) {
      inSight.add(roomId);
      changes.tell();
      return () => {
        inSight.delete(roomId);
        changes.tell();
      };
    },
    answer(roomId) {
      answered = roomId;
      changes.tell();
    },
    takeAnswer(roomId) {
      if (answered !== roomId) return false;
      answered = null;
      return true;
    },
    dismiss(roomId) {
      end(roomId);
      channel.postMessage(roomId);
    },
    onChange: changes.add,
  };
}

/** Whoever has been on the call longest has begun it. */
export const byArrival = ({ participants }: Pick<RoomCall, 'participants'>): readonly Participant[] =>
  participants.toSorted(
    (a, b) => (a.call?.since ?? 0) - (b.call?.since ?? 0) || (a.participant < b.participant ? -1 : 1),
  );
