import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { labelPeople } from '../log/person-label.ts';
import { createArrivalTracker, type PresenceChange } from './arrival-tracker.ts';

/** Something that happened in the room, told between its messages. */
export type RoomNote = {
  readonly id: number;
  /** Whole seconds. */
  readonly at: number;
  readonly text: string;
};

/** Who came and who left while the room was open here. */
export type RoomNotes = {
  /** In order of time. */
  all(): readonly RoomNote[];
  onChange(listener: () => void): () => void;
  close(): void;
};

export type RoomNotesNeeds = {
  readonly session: Pick<RoomSession, 'participant' | 'participants' | 'onChange'>;
  readonly transport: Pick<PoolView, 'connected' | 'onConnection'>;
  readonly clock: Clock;
  readonly startedHere: boolean;
};

/** People say within this time that they are here. Nobody can tell before who was there all along. */
const SETTLING_MS = 25_000;
const MOST_NOTES = 200;

export function createRoomNotes({ session, transport, clock, startedHere }: RoomNotesNeeds): RoomNotes {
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

    const label = labelPeople(people);
    const inWords = ({ person: { participant, name, agent }, arrived }: PresenceChange<Participant>) =>
      `${label(participant, name ?? undefined)}${agent ? ' (agent)' : ''} ${arrived ? 'came in' : 'left'}.`;
    const fresh = changes.map((change) => ({ id: count++, at: nowSeconds(clock), text: inWords(change) }));
    notes = [...notes, ...fresh].slice(-MOST_NOTES);
    listeners.tell();
  }

  const endings = [
    session.onChange(look),
    // without a connection everybody seems to leave
    transport.onConnection(() => {
      settledAt = clock.nowMs() + SETTLING_MS;
    }),
    () => stopTimer(),
  ];
  look();

  return {
    all: () => notes,
    onChange: listeners.add,
    close() {
      for (const end of endings) end();
    },
  };
}
