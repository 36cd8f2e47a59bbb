import { ConversationClosedError, CredentialExpiredError } from '../chat/errors.ts';
import { pauseAfter } from '../chat/retry-pauses.ts';
import { newestStored } from '../chat/stored-page.ts';
import { nowSeconds } from '../flow/clock.ts';
import { createTimer } from '../flow/timer.ts';
import { messageOf } from '../message-of.ts';
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import { CredentialRenewalError } from '../room/errors.ts';
import { type ChannelContent, type ChannelVoice, type RoomChannel, sealInTime } from '../session/room-channel.ts';
import type { KeptUnsent, StepStore } from './kept-steps.ts';
import { type AssignmentsView, settleSend, type UnsentStep } from './settle-send.ts';
import type { SignedStep } from './transitions.ts';

/** The person's own steps until the room has them. */
export type OutgoingSteps = {
  unsent(): readonly UnsentStep[];
  /** Steps that were overtaken before the room had them, until the person has dealt with their words. */
  givenUp(): readonly SignedStep[];
  readonly error: string | null;
  /** Finds a step by its request, also one that was given up. */
  find(request: string): KeptUnsent | undefined;
  /** Takes over the steps that an earlier visit has left unsent. */
  resume(steps: readonly KeptUnsent[]): void;
  /** Stores a step on this device. Rejects with the sentence to show when the step can never be sent. */
  add(step: KeptUnsent, holds?: () => boolean): Promise<KeptUnsent>;
  /** Rejects with the sentence to show. */
  send(eventId: string): Promise<void>;
  /** Ends a step that was given up, or that waits for another review. Rejects when that cannot be stored. */
  letGo(eventId: string): Promise<void>;
  /** Sends all unsent steps again. The caller has read the room's newer steps before. */
  retry(): Promise<void>;
  /** Forgets the steps that have come back from the room. */
  settle(isKnown: (eventId: string) => boolean): void;
};

export type OutgoingStepsNeeds = {
  readonly channel: RoomChannel;
  readonly voice: ChannelVoice;
  readonly store: StepStore;
  view(): AssignmentsView;
  /** Hears of each step that a relay has taken. */
  onSent(event: NostrEvent): void;
  onChange(): void;
};

const CHANGED = 'This assignment changed. Review its current state before acting.';
/** A relay that has not answered for so long counts as gone. */
const DAY = 24 * 60 * 60;

export const contentOf = ({ event, step }: SignedStep): ChannelContent => ({
  text: `Assignment ${step.operation.op}`,
  assignment: event,
});

export function createOutgoingSteps(needs: OutgoingStepsNeeds): OutgoingSteps {
  const { channel, voice, store, view, onSent, onChange } = needs;
  const { clock, transport, signal } = channel;
  const steps = new Map<string, KeptUnsent>();
  /** For each step that the person reviewed in this window: whether its source is still the same. */
  const reviews = new Map<string, () => boolean>();
  /** Steps whose source has changed, and whose message no relay has. */
  const gone = new Set<string>();
  const failed = new Set<string>();
  /** Steps that a relay is getting now. In a quiet room that takes minutes. */
  const leaving = new Set<string>();
  /** The pauses since all steps were sent. */
  let pauses = 0;
  let error: string | null = null;
  const timer = createTimer(clock, () => void retryAll((eventId) => !leaving.has(eventId)));
  signal.addEventListener('abort', timer.stop);

  function shown(kept: KeptUnsent): UnsentStep {
    const { event, step, envelope, isReviewed } = kept;
    const canBeOpened = envelope !== null && tagValue(envelope, 'd') === channel.stream;
    return {
      event,
      step,
      envelope: canBeOpened ? envelope : null,
      review: isReviewed ? reviewOf(event.id) : undefined,
      hasFailed: failed.has(event.id),
    };
  }

  function reviewOf(eventId: string): UnsentStep['review'] {
    const holds = reviews.get(eventId);
    if (holds?.()) return 'holds';
    if (!gone.has(eventId)) return 'unknown';
    return holds ? 'gone' : 'again';
  }

  async function keep(kept: KeptUnsent): Promise<KeptUnsent> {
    const { id } = kept.event;
    const isNew = !steps.has(id);
    steps.set(id, kept);
    try {
      await store.write(new Map([[id, kept]]));
    } catch (failure) {
      if (isNew) steps.delete(id);
      throw failure;
    }
    onChange();
    return kept;
  }

  /** The step stays stored: it may have the only copy of the person's words. */
  const giveUp = (kept: KeptUnsent) => keep(Object.assign({}, kept, { isOver: true }));

  /** A reviewed step stays stored even then: a second event for the same request would bring the assignment into conflict. */
  async function letGo(eventId: string): Promise<void> {
    const kept = steps.get(eventId);
    if (kept?.isReviewed) await giveUp(kept);
    else if (kept) {
      forget(eventId);
      onChange();
      await store.write(new Map([[eventId, null]]));
    }
  }

  function forget(eventId: string): void {
    for (const each of [steps, reviews, gone, failed]) each.delete(eventId);
  }

  /** Null when the device needs the room's key or a new pass first. */
  async function seal(step: SignedStep): Promise<NostrEvent | null> {
    try {
      return await sealInTime(voice, contentOf(step));
    } catch (failure) {
      const isForLater = failure instanceof ConversationClosedError || failure instanceof CredentialRenewalError;
      if (isForLater || failure instanceof CredentialExpiredError) return null;
      throw failure;
    }
  }

  async function send(eventId: string): Promise<void> {
    for (let kept = steps.get(eventId); kept && !kept.isOver; kept = steps.get(eventId)) {
      const { envelope } = kept;
      const outcome = settleSend(shown(kept), view());
      if (outcome === 'drop') {
        await giveUp(kept);
        throw new Error(CHANGED);
      } else if (outcome === 'seal anew') {
        const sealed = await sealInTime(voice, contentOf(kept));
        // the step may have come back from the room meanwhile
        if (steps.has(eventId)) await keep(Object.assign({}, kept, { envelope: sealed }));
      } else if (outcome === 'send' && envelope) {
        await publish(envelope, eventId);
        onSent(kept.event);
      } else return;
    }
  }

  /** A step that does not leave is sent again after a pause. */
  async function trySend(eventId: string): Promise<void> {
    try {
      await send(eventId);
      if (failed.delete(eventId)) onChange();
    } catch (failure) {
      if (steps.get(eventId)?.isOver === false) failed.add(eventId);
      onChange();
      throw failure;
    } finally {
      sendLater();
    }
  }

  /** A step whose source has to be reviewed again waits for the person. */
  function sendLater(): void {
    const isWaiting = [...steps.values()].some((kept) => !kept.isOver && shown(kept).review !== 'again');
    if (!isWaiting) pauses = 0;
    else if (!timer.isSet && !signal.aborted) timer.set(pauseAfter(++pauses) * 1000);
  }

  async function retryAll(isMeant: (eventId: string) => boolean): Promise<void> {
    timer.stop();
    const waiting = [...steps.values()].filter(({ event, isOver }) => !isOver && isMeant(event.id));
    // an error about one step stays while the others are sent
    if (waiting.length > 0) error = null;
    for (const kept of waiting) {
      try {
        if (shown(kept).review === 'unknown') await look(kept);
        await trySend(kept.event.id);
      } catch (failure) {
        if (signal.aborted) return;
        error = messageOf(failure);
        onChange();
      }
    }
  }

  async function publish(envelope: NostrEvent, eventId: string): Promise<void> {
    leaving.add(eventId);
    try {
      await voice.publish(envelope);
    } catch (failure) {
      // a step that has come back from the room was sent, whatever the relay answers
      if (steps.has(eventId)) throw failure;
    } finally {
      leaving.delete(eventId);
    }
  }

  /** Asks relays whether they have the message: one that was only away could bring the step back beside its successor. */
  async function look({ event, envelope }: KeptUnsent): Promise<void> {
    const answer = envelope && (await newestStored(transport, { ids: [envelope.id], limit: 1 }, signal));
    const isOld = nowSeconds(clock) - event.created_at > DAY;
    if (answer && (answer.events.length > 0 || !(answer.isWhole || isOld))) return;
    gone.add(event.id);
    onChange();
  }

  return {
    unsent: () => [...steps.values()].filter(({ isOver }) => !isOver).map(shown),
    givenUp: () => [...steps.values()].filter(({ isOver, isReviewed }) => isOver && !isReviewed),
    get error() {
      return error;
    },
    find: (request) => [...steps.values()].find(({ step }) => step.request === request),
    resume(kept) {
      for (const step of kept) steps.set(step.event.id, step);
    },
    async add(step, holds) {
      const envelope = step.envelope ?? (await seal(step));
      if (holds) reviews.set(step.event.id, holds);
      gone.delete(step.event.id);
      return keep(Object.assign({}, step, { envelope }));
    },
    send(eventId) {
      error = null;
      return trySend(eventId);
    },
    letGo,
    retry: () => retryAll(() => true),
    settle(isKnown) {
      for (const id of [...steps.keys()].filter(isKnown)) forget(id);
    },
  };
}
