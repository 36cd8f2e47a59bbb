import type { Clock } from '../flow/clock.ts';

/**
 * The order of requests after a pause: those for which a person waits, the room on screen, new keys of open rooms, the other
 * rooms, and requests that only complete older history.
 */
const URGENCIES = ['awaited', 'shown', 'keys', 'room', 'past'] as const;
export type Urgency = (typeof URGENCIES)[number];

/**
 * Requests that are sent one after the other at a relay that asked for the pause. Sent all at once, those of many rooms would
 * cause the next pause.
 */
const SPREAD = new Set<Urgency>(['room', 'past']);
const SPREAD_MS = 1_000;

export type Question = {
  /** Asked when a request's turn comes, because the person may have opened another room meanwhile. */
  urgency(): Urgency;
  /** Called when it is this request's turn. */
  ask(): void;
};

export interface Turns {
  take(question: Question): void;
  /** Ends a request: the relay has answered, or the caller no longer waits. This may happen before its turn has come. */
  end(question: Question, answered: boolean): void;
}

/** For relays that have not asked for a pause: each request is sent at once. */
export const AT_ONCE: Turns = { take: (question) => question.ask(), end() {} };

/** After this much silence of the relay, the next request is sent. */
const PATIENCE_MS = 5_000;
/** For this long, messages that waited are sent before all requests. */
const MESSAGES_FIRST_MS = 2_000;
/** After a pause, a relay that has accepted everything for this long gets requests at once again. */
const CONTENT_MS = 60_000;

/**
 * Sends requests again after a relay has asked for a pause, or hung up again and again. One request goes out. Each answer
 * allows one more at a time, so 1, 2, 4 of them. A further refusal starts the next pause before the other requests were sent.
 */
export class RelayTurns implements Turns {
  readonly #clock: Clock;
  readonly #waiting = new Set<Question>();
  /** Each with a function that cancels its time limit. */
  readonly #asked = new Map<Question, () => void>();
  readonly #messages = new Set<string>();
  #startsAt = 0;
  #most = 1;
  #spreads = false;
  #spreadFrom = 0;
  #stopTimer = () => {};

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Starts a pause that the relay has asked for. */
  pauseUntil(startsAt: number): void {
    this.#startsAt = startsAt;
    this.#spreads = true;
    this.startOver();
  }

  /** Starts with a single request again. */
  startOver(): void {
    this.#most = 1;
    for (const question of [...this.#asked.keys()]) this.#forget(question);
    this.#goOn();
  }

  get isOver(): boolean {
    return this.#waiting.size === 0 && this.#clock.steadyMs() >= this.#startsAt + CONTENT_MS;
  }

  take(question: Question): void {
    this.#waiting.add(question);
    this.#goOn();
  }

  end(question: Question, answered: boolean): void {
    this.#waiting.delete(question);
    if (!this.#forget(question)) return;
    if (answered) this.#most += 1;
    this.#goOn();
  }

  /** The pause kept this message from being sent. */
  awaitMessage(id: string): void {
    this.#messages.add(id);
  }

  /** The relay has accepted the message or refused it. */
  messageAnswered(id: string): void {
    if (this.#messages.delete(id)) this.#goOn();
  }

  #goOn(): void {
    this.#stopTimer();
    while (this.#asked.size < this.#most) {
      const next = this.#next();
      if (!next) return;
      const wait = this.#opensAt(next.urgency()) - this.#clock.steadyMs();
      if (wait > 0) {
        this.#stopTimer();
        this.#stopTimer = this.#clock.later(() => this.#goOn(), wait);
        return;
      }
      this.#ask(next);
    }
  }

  #next(): Question | undefined {
    const waiting = [...this.#waiting];
    const first = Math.min(...waiting.map((question) => URGENCIES.indexOf(question.urgency())));
    return waiting.find((question) => question.urgency() === URGENCIES[first]);
  }

  #opensAt(urgency: Urgency): number {
    const start = this.#startsAt + (this.#messages.size > 0 ? MESSAGES_FIRST_MS : 0);
    return this.#spreads && SPREAD.has(urgency) ? Math.max(start, this.#spreadFrom) : start;
  }

  #ask(question: Question): void {
    const now = this.#clock.steadyMs();
    if (SPREAD.has(question.urgency())) this.#spreadFrom = now + SPREAD_MS;
    this.#messages.clear();
    this.#waiting.delete(question);
    this.#asked.set(
      question,
      this.#clock.later(() => this.end(question, false), PATIENCE_MS),
    );
    question.ask();
  }

  #forget(question: Question): boolean {
    this.#asked.get(question)?.();
    return this.#asked.delete(question);
  }
}
