import { advertisedActions, PROMPT_OFFERS, QUIET_OFFERS } from '../../assignments/advertised-actions.ts';
import type { AssignmentLog } from '../../assignments/assignment-log.ts';
import type { AgentAction } from '../../chat/agent-actions.ts';
import { encodeControlMessage } from '../../chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../chat/logo-image.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { createLife } from '../../flow/life.ts';
import type { Participant } from '../../session/people-view.ts';
import type { RoomSession } from '../../session/room-session.ts';

/** A room in which agents are, as far as a board has to do with it: lent by the chat page, or joined by the boards page alone. */
export type AgentRoom = {
  readonly roomId: string;
  /** The public key of this device there. */
  readonly device: string;
  readonly label: string | null;
  /** Whole seconds. */
  readonly endsAt: number | null;
  readonly destructs: boolean;
  people(): readonly Participant[];
  actionsOf(person: string, device: string): readonly AgentAction[];
  /** Asks the agents what they can do. They answer within seconds, in a quiet room within twenty minutes. */
  askForActions(): Promise<void>;
  /** After so many seconds, the agents' answers may soon no longer hold. */
  readonly askAgainSeconds: number;
  /** Calls the listener when a member has come or gone, or an agent offers something else. */
  onChange(listener: () => void): () => void;
  readonly log: AssignmentLog;
  /** Runs one submission at a time. What `run` sends leaves only while `holds` says yes, also when a relay gets it later. */
  submitReviewed<T>(holds: () => boolean, run: () => Promise<T>): Promise<T>;
  /** Aborts with the room, or the account. */
  readonly signal: AbortSignal;
  /** Ends what listens here. What was sent may still be on its way. */
  close(): Promise<void>;
};

export type AgentRoomNeeds = Pick<AgentRoom, 'label' | 'endsAt' | 'destructs' | 'signal'> & {
  readonly session: Pick<RoomSession, 'roomId' | 'device' | 'participant' | 'participants' | 'onChange' | 'channel'>;
  readonly log: AssignmentLog;
  readonly clock: Clock;
  readonly isQuiet: boolean;
};

/** Gives a board what it needs of a room, and nothing else that is said there. */
export function createAgentRoom(needs: AgentRoomNeeds): AgentRoom {
  const { session, log, clock, isQuiet, label, endsAt, destructs, signal } = needs;
  const { roomId, device, participant } = session;
  const control = session.channel(CONTROL_CHANNEL);
  const pace = isQuiet ? QUIET_OFFERS : PROMPT_OFFERS;
  const listening = createLife();
  let review: (() => boolean) | null = null;

  function assertOpen(): void {
    if (signal.aborted) throw new Error('This board’s linked chat is no longer open for this account');
  }
  function listen(...stops: readonly (() => void)[]): () => void {
    const stop = () => {
      for (const each of stops) each();
    };
    listening.onClose(stop);
    return stop;
  }

  return {
    roomId,
    device,
    label,
    endsAt,
    destructs,
    people: () => session.participants(),
    actionsOf: (person, on) =>
      advertisedActions(control.messages(), { participant: person, device: on }, nowSeconds(clock), pace),
    askAgainSeconds: pace.askAgainSeconds,
    async askForActions() {
      assertOpen();
      await control.send(encodeControlMessage({ op: 'catalogue?' }));
    },
    onChange: (listener) => listen(session.onChange(listener), control.onChange(listener)),
    log: {
      roomId,
      participant,
      snapshot: log.snapshot,
      onChange: (listener) => listen(log.onChange(listener)),
      async submit(step) {
        assertOpen();
        const holds = review;
        if (!holds?.()) throw new Error('Review the current card request before sharing it');
        const reviewed = Object.assign({}, step, { holds: () => !signal.aborted && holds() });
        return (await log.submit?.(reviewed)) ?? null;
      },
    },
    async submitReviewed(holds, run) {
      assertOpen();
      if (review) throw new Error('Another card request is still being shared');
      review = holds;
      try {
        return await run();
      } finally {
        review = null;
      }
    },
    signal,
    close: listening.close,
  };
}
