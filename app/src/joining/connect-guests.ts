import type { Clock } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { Person } from '../account/person.ts';
import { signerAtDoor } from '../account/who-goes-in.ts';
import type { RoomContext } from '../open/room-context.ts';
import { createApprovedRooms } from '../records/approved-rooms.ts';
import type { RelayConnections } from '../relays/relay-connections.ts';
import type { Status } from '../shell/status-line.ts';
import { type AskToJoin, createAskToJoin } from './asking/ask-to-join.ts';
import { answerGuests, type GuestAnswers } from './letting-in/answer-guests.ts';

export type GuestNeeds = {
  /** `knocks` of the page's own markup. */
  readonly knocks: HTMLElement;
  readonly person: Person;
  readonly relays: RelayConnections;
  readonly clock: Clock;
  readonly lock: Lock;
  /** Takes the room off the screen. */
  leave(): void;
  showStatus(status: Status): void;
};

/** Both sides of a door that does not open by itself. */
export interface Guests extends GuestAnswers {
  /** This person asks to be let in. */
  readonly askToJoin: AskToJoin;
  /** They are in, and decide about others. */
  entered(room: RoomContext): void;
}

export function connectGuests({ knocks, person, relays, clock, lock, leave, showStatus }: GuestNeeds): Guests {
  let answers: GuestAnswers | null = null;
  return {
    askToJoin: createAskToJoin({
      ...{ document: knocks.ownerDocument, clock, leave },
      identity: () => signerAtDoor({ account: person.account, store: person.records(), clock }),
      name: person.name,
      rename: person.rename,
      openPool: (named) => relays.pool('lookup', named),
    }),
    entered(room) {
      const { access, joined } = room;
      const approved = createApprovedRooms({ store: person.records(), clock, lock });
      const needs = { element: knocks, clock, approved, showStatus };
      if (access && joined) answers = answerGuests({ room, access, joined }, needs);
    },
    unknownAsking: (asking) => answers?.unknownAsking(asking),
  };
}
