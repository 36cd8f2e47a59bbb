import type { Clock } from '../flow/clock.ts';

/**
 * Who is asked first after a pause: what a person waits for, the room on screen, whether open rooms have a new key, the other
 * rooms, and what only completes what is there.
 */
const URGENCIES = ['awaited', 'shown', 'keys', 'room', 'past'] as const;
export type Urgency = (typeof URGENCIES)[number];

/** One after the other, where the relay asked for the pause: so many rooms would bring the next if their number doubled. */
const SPREAD = new Set<Urgency>(['room', 'past']);
const SPREAD_MS = 1_000;

export type Question = {
  /** Looked at when somebody's turn comes: the person may have gone to another room meanwhile. */
  urgency(): Urgency;
  /** It is this question's turn. */
  ask(): void;
};

export interface Turns {
  take(question: Question): void;
  /** Nothing more is expected: the relay has answered, or nobody waits for it any more. Also before the turn has come. */
  end(question: Question, answered: boolean): void;
}

/** For relays that have not asked for a pause. */
export const AT_ONCE: Turns = { take: (question) => question.ask(), end() {} };

/** A relay that is silent for so long keeps the next question no longer. */
const PATIENCE_MS = 5_000;
/** For messages that waited: they go before all questions. */
const MESSAGES_FIRST_MS = 2_000;
/** A relay that has been content for so long after a pause is asked at once again. */
const CONTENT_MS = 60_000;

/**
 * The way back after a relay has asked for a pause, or hung up again and again. One question goes out; with each answer there
 * may be one more at a time, so 1, 2, 4 of them. A further refusal begins the next pause, and the others have sent nothing.
 */
export class RelayTurns implements Turns {
  readonly #clock: Clock;
  readonly #waiting = new Set<Question>();
  /** With the end of the patience for each. */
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

  /** The relay has asked for it. */
  pauseUntil(startsAt: number): void {
    this.#startsAt = startsAt;
    this.#spreads = true;
    this.startOver();
  }

  /** Begins with a single question again. */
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

  /** The pause kept a message from being sent. */
  awaitMessage(id: string): void {
    this.#messages.add(id);
  }

  /** The relay has it, or does not want it. */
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
