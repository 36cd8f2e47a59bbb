import { nowSeconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import { createTurns } from '../flow/turns.ts';
import type { EventSigner } from '../nostr/event.ts';
import type { RoomChannel } from '../session/room-channel.ts';
import type { BlockList } from '../session/session-options.ts';
import { assignmentId, parseAssignmentEvent, signAssignmentEvent } from './assignment-event.ts';
import type { KnownStep } from './fold.ts';
import { createIncomingSteps, type IncomingStep } from './incoming-steps.ts';
import { createStepStore, type KeptUnsent, type StepRecords } from './kept-steps.ts';
import { createKnownAssignments, type StepChanges } from './known-assignments.ts';
import { createOutgoingSteps } from './outgoing-steps.ts';
import { returnLostSteps } from './return-lost-steps.ts';
import type { AssignmentsView } from './settle-send.ts';
import type { AssignmentOperation, AssignmentStep } from './step.ts';
import type { Assignment, SignedStep } from './transitions.ts';

/** A room's tasks. Open, docked and watched rooms offer the same interface. */
export type AssignmentLog = {
  readonly roomId: string;
  readonly participant: string;
  snapshot(): AssignmentsView;
  onChange(listener: () => void): () => void;
  /** Sends a step and gives the assignment after it. Rejects with the sentence to show. Null in a room that is only watched. */
  readonly submit: ((step: NewStep) => Promise<Assignment | null>) | null;
};

/** The log of a room in which the person takes part with this device. */
export type OwnAssignmentLog = AssignmentLog & {
  /** Own steps that did not reach the room before their assignment had changed. Their words are still here. */
  givenUp(): readonly SignedStep[];
  /** Ends a step that was given up, or whose source the person would have to review again. */
  letGo(eventId: string): Promise<void>;
};

export type NewStep = {
  readonly operation: AssignmentOperation;
  /** Absent for a new assignment. */
  readonly assignment?: string | undefined;
  /** The caller's own name for this request. Repeated under the same name, it counts once. */
  readonly request: string;
  /** The last step that the person has seen. */
  readonly head?: string | undefined;
  /** Whether the source of the step, such as a card, is still as the person reviewed it. Otherwise the step is not sent. */
  readonly holds?: (() => boolean) | undefined;
};

export type AssignmentLogNeeds = {
  /** The room's channel for assignments. The log ends with it. */
  readonly channel: RoomChannel;
  readonly records: StepRecords;
  readonly participant: string;
  /** This device. Others in the room accept its steps from no other one. */
  readonly device: string;
  /** Null when the person's key is on another device. */
  readonly signer: EventSigner | null;
  /** A quiet room sends few messages, so this device sends no lost steps again there. */
  readonly isQuiet?: boolean;
  /** Assignments of blocked people are not shown. */
  readonly blocked?: BlockList | undefined;
};

/** How far back this device reads a room that it only watches. */
const WATCHED_SECONDS = 30 * 24 * 60 * 60;
const CANNOT_READ = 'The tasks kept on this device could not be read; they are open here from the room';
const CANNOT_SAVE = 'A task could not be saved on this device; it stays open here and with the room';

export function openAssignmentLog(needs: AssignmentLogNeeds): OwnAssignmentLog {
  const { channel, participant, device, signer, isQuiet = false, blocked } = needs;
  const { roomId, clock, voice, signal } = channel;
  const changes = createListeners('assignments');
  const store = createStepStore(needs.records);
  const known = createKnownAssignments(roomId, channel.isRemoved);
  /** Steps that a member who comes into the room now would find, and all that relays have of people who were removed. */
  const found = new Set<string>();
  let view: AssignmentsView | null = null;
  let storageError: string | null = null;
  let stream: string | null = null;
  let returning = new AbortController();
  /** For new steps of this device: each is made of what the one before has left. */
  const inTurn = createTurns();

  const outgoing =
    voice &&
    createOutgoingSteps({
      channel,
      voice,
      store,
      view: snapshot,
      onSent: (event) => take([{ event, device, isCurrent: true, isLate: false }]),
      onChange: changed,
    });
  const incoming = createIncomingSteps(channel, {
    since: () => (voice ? null : lastKept()),
    onStored(steps) {
      take(steps);
      void outgoing?.retry();
      if (voice && !isQuiet)
        void returnLostSteps([...known.steps()].filter(isLost), {
          clock,
          voice,
          device,
          signal: returning.signal,
          isLost,
        });
    },
    onStep: (step) => take([step]),
  });

  function changed(): void {
    view = null;
    changes.tell();
  }

  function snapshot(): AssignmentsView {
    view ??= {
      isReady: incoming.isCaughtUp,
      assignments: known.all().filter(({ creator }) => !blocked?.has(creator)),
      incomplete: known.incomplete(),
      unsent: outgoing?.unsent() ?? [],
      error: outgoing?.error ?? storageError,
    };
    return view;
  }

  /** The time of the last known step. One that a wrong clock has dated ahead does not show when this device last read. */
  function lastKept(): number {
    const now = nowSeconds(clock);
    const dates = Array.from(known.steps(), ({ event }) => event.created_at).filter((date) => date <= now);
    return dates.reduce((latest, date) => Math.max(latest, date), now - WATCHED_SECONDS);
  }

  function isLost({ event, step, sealed }: KnownStep): boolean {
    if (found.has(event.id)) return false;
    if (event.pubkey === participant) return (step.device ?? device) === device;
    return sealed !== undefined && channel.isRemoved(event.pubkey);
  }

  function take(steps: readonly IncomingStep[]): void {
    keep(known.add(steps.flatMap((step) => check(step) ?? [])));
    outgoing?.settle((eventId) => known.step(eventId) !== undefined);
    changed();
  }

  /** Null for an event that is no step, or that this device knows already. */
  function check({ event, device: from, isCurrent, isLate, sealed }: IncomingStep): KnownStep | null {
    const isOfRemoved = channel.isRemoved(event.pubkey);
    if (isOfRemoved || (isCurrent && event.pubkey === participant)) found.add(event.id);
    const before = known.step(event.id);
    if (before?.event.pubkey === event.pubkey) {
      if (before.isLate) return isLate ? null : Object.assign({}, before, { isLate });
      return isOfRemoved && !before.sealed && sealed ? Object.assign({}, before, { sealed }) : null;
    }
    const step = parseAssignmentEvent(event, roomId);
    return step && (step.device ?? from) === from ? { event, step, isLate, heardAt: nowSeconds(clock) } : null;
  }

  function keep({ kept, forgotten }: StepChanges): void {
    if (!voice) return;
    const gone = forgotten.map(({ event }) => [event.id, null] as const);
    store.write(new Map([...gone, ...kept.map((step) => [step.event.id, step] as const)])).catch((error) => {
      console.warn('Steps of assignments could not be saved on this device:', error);
      storageError = CANNOT_SAVE;
      changed();
    });
  }

  /** Reads only while the room's key is known to hold: otherwise steps may come from a member who was removed. */
  function follow(): void {
    const next = channel.standing === 'current' ? channel.stream : null;
    keep({ kept: [], forgotten: known.foldAnew() });
    if (next !== stream) {
      stream = next;
      read();
    }
    changed();
  }

  function read(): void {
    returning.abort();
    returning = new AbortController();
    found.clear();
    if (stream === null) incoming.stop();
    else incoming.listen();
  }

  async function begin(): Promise<void> {
    try {
      const kept = await store.read();
      known.add(kept.known);
      outgoing?.resume(kept.unsent);
    } catch (error) {
      console.warn('The kept steps of assignments could not be read:', error);
      storageError = CANNOT_READ;
    }
    if (signal.aborted) return;
    const endings = [
      channel.onChange(follow),
      blocked?.onChange(changed),
      // while the connection was gone, relays may have lost steps and members may have made some
      channel.transport.onConnection?.(() => {
        if (channel.transport.connected !== false) read();
        changed();
      }),
    ];
    signal.addEventListener('abort', () => {
      for (const end of endings) end?.();
      returning.abort();
      incoming.close();
      changes.clear();
    });
    follow();
  }

  async function prepare(
    next: NewStep,
    { add, find, unsent }: NonNullable<typeof outgoing>,
  ): Promise<KeptUnsent | null> {
    const { operation, request, head, holds } = next;
    checkReview(holds);
    const now = snapshot();
    if (!now.isReady) throw new Error('Wait for assignment history to finish loading');
    if (!signer) throw new Error('This device cannot sign assignment updates');

    const waiting = find(request);
    const earlier =
      waiting ?? [...known.steps()].find(({ event, step }) => event.pubkey === participant && step.request === request);
    if (earlier) {
      if (waiting?.isReviewed && !holds) throw new Error('Review this saved assignment in its source before retrying');
      const { step } = earlier;
      const isSame = JSON.stringify(step.operation) === JSON.stringify(operation);
      if (!isSame || (next.assignment ?? step.assignment) !== step.assignment) {
        throw new Error('Request ID already used for different work');
      }
      if (head !== undefined && step.previous !== head) throw new Error('Assignment version changed');
      return waiting ? add(Object.assign({}, waiting, { isOver: false }), holds) : null;
    }

    const assignment = next.assignment ?? assignmentId(participant, request);
    if (unsent().some(({ step }) => step.assignment === assignment)) {
      throw new Error('Resolve the pending assignment send before another update');
    }
    const current = known.assignment(assignment);
    if (next.assignment !== undefined && !current) throw new Error('Assignment history is missing');
    if (now.incomplete.includes(assignment)) {
      throw new Error('Some assignment history is missing. Restore it before acting.');
    }
    if (head !== undefined && head !== current?.head) throw new Error('Assignment version changed');

    const previous = current?.head ?? null;
    const step: AssignmentStep = { v: 1, assignment, request, previous, device, operation };
    const event = await signAssignmentEvent(signer, roomId, step, nowSeconds(clock));
    checkReview(holds);
    const then = known.tryStep({ event, step, isLate: false });
    if (then?.head !== event.id || then.status === 'conflicted') {
      throw new Error('This update is not permitted in the current assignment state');
    }
    return add({ event, step, envelope: null, isReviewed: holds !== undefined, isOver: false }, holds);
  }

  async function submit(next: NewStep): Promise<Assignment | null> {
    if (!outgoing || signal.aborted) throw new Error('The assignment room has closed');
    const unsent = await inTurn(() => prepare(next, outgoing));
    if (unsent) await outgoing.send(unsent.event.id);
    if (outgoing.find(next.request)) throw new Error('An update is awaiting delivery. Retry the saved update.');
    return known.assignment(next.assignment ?? assignmentId(participant, next.request));
  }

  void begin();
  return {
    roomId,
    participant,
    snapshot,
    onChange: changes.add,
    submit: voice && submit,
    givenUp: () => outgoing?.givenUp() ?? [],
    letGo: async (eventId) => outgoing?.letGo(eventId),
  };
}

function checkReview(holds: (() => boolean) | undefined): void {
  if (holds?.() === false) throw new Error('The reviewed assignment or its source changed');
}
