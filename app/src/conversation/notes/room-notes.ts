import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { LockNews } from '../../../../lib/session/lock-news.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { labelsInRoom } from '../log/person-label.ts';
import { createArrivalTracker, type PresenceChange } from './arrival-tracker.ts';
import { lockLines } from './lock-lines.ts';

/** Something that happened in the room, told between its messages. */
export type RoomNote = {
  readonly id: number;
  readonly at: Seconds;
  readonly text: string;
};

/** Who came and who left while the room was open here, and what became of its key. */
export type RoomNotes = {
  /** All notes, in order of time. */
  all(): readonly RoomNote[];
  onChange(listener: () => void): () => void;
  /** Tells of something else, at its time. */
  add(text: string, at: Seconds): void;
  close(): void;
};

export type RoomNotesNeeds = {
  readonly session: Pick<RoomSession, 'participant' | 'participants' | 'onChange' | 'onLockNews' | 'chat'>;
  readonly transport: Pick<PoolView, 'connected' | 'onConnection'>;
  readonly clock: Clock;
  readonly startedHere: boolean;
  /** Told when a member came in. */
  onArrival?(text: string): void;
};

/** Members who are present say so within this time. Before, there is no telling who was there all along. */
const SETTLING_MS = 25_000;
const MOST_NOTES = 200;

export function createRoomNotes({ session, transport, clock, startedHere, onArrival }: RoomNotesNeeds): RoomNotes {
  const tracker = createArrivalTracker<Participant>(startedHere);
  const listeners = createListeners();
  let settledAt = clock.nowMs() + (startedHere ? 0 : SETTLING_MS);
  let notes: readonly RoomNote[] = [];
  let count = 0;
  let stopTimer = () => {};

  function look(): void {
    const now = clock.nowMs();
    const people = session.participants();
    const others = people.filter(({ participant }) => participant !== session.participant);
    const changes = tracker.update(others, now, transport.connected && now >= settledAt);
    stopTimer();
    const { nextCheck } = tracker;
    if (nextCheck !== null) stopTimer = clock.later(look, nextCheck - now);
    if (changes.length === 0) return;

    const label = labelsInRoom(session);
    const inWords = ({ person: { participant, name, agent }, arrived }: PresenceChange<Participant>) =>
      `${label(participant, name ?? undefined)}${agent ? ' (agent)' : ''} ${arrived ? 'came in' : 'left'}.`;
    tell(changes.map(inWords), nowSeconds(clock));
    const arrival = changes.findLast(({ arrived }) => arrived);
    if (arrival) onArrival?.(inWords(arrival));
  }

  function tell(texts: readonly string[], at: Seconds): void {
    const fresh = texts.map((text) => ({ id: count++, at, text }));
    notes = [...notes, ...fresh].sort((one, other) => one.at - other.at).slice(-MOST_NOTES);
    listeners.tell();
  }

  function tellOfLock(news: LockNews): void {
    // a removed member is not there any more, and their name comes from what they have written
    tell(lockLines(news, labelsInRoom(session)), news.at);
  }

  const endings = [
    session.onChange(look),
    session.onLockNews(tellOfLock),
    // without a connection all members seem to leave
    transport.onConnection(() => {
      settledAt = clock.nowMs() + SETTLING_MS;
    }),
    () => stopTimer(),
  ];
  look();

  return {
    all: () => notes,
    onChange: listeners.add,
    add: (text, at) => tell([text], at),
    close() {
      for (const end of endings) end();
    },
  };
}
