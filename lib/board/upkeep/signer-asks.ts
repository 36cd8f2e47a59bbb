import type { Clock } from '../../flow/clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';
import type { BoardPerson } from '../ports.ts';

/** For what needs the person's signer though they have pressed nothing. */
export type SignerAsks = {
  /** The same person, with a signer that is asked through here. */
  readonly person: BoardPerson;
  /** Whether the signer may be asked now. If not, the duty is called once the signer has answered its present question. */
  mayAsk(): boolean;
  /** Whether the signer has not answered yet, or the person has refused. */
  isAsked(): boolean;
  /** The window has come into sight, or gone. */
  look(): void;
  /** The person presses for it: the signer is asked anew, unless it has only just been asked. */
  tryNow(): void;
  /** The person has signed in again: what their signer from before does not answer, the present one is asked. */
  returned(): void;
};

type Question = {
  /** The signer was away, or the person has refused. */
  hasFailed: boolean;
  /** The person has signed in again since. */
  isOutdated: boolean;
  /** By a clock that never goes back. */
  readonly since: number;
  /** Ends the question without an answer. */
  readonly ended: AbortController;
  /** The boards whose turn comes after it. */
  readonly waiting: Set<() => void>;
};

/** For each person the question that their signer has not answered yet, or that failed. All boards of a person share one signer. */
const asked = new WeakMap<BoardPerson, Question>();

/**
 * A signer that is awake has shown the question by then. A phone that slept never gets it, but some questions wait for a minute, so that the
 * person can find their phone.
 */
const SHOWN_WITHIN_MS = 10_000;

type SignerAsksNeeds = {
  readonly person: BoardPerson;
  readonly clock: Pick<Clock, 'steadyMs'>;
  isVisible(): boolean;
  /** Calls the duties that ask the signer. */
  askAgain(): void;
};

/** Has the signer asked only while the person looks at the window. After a refusal, it is asked again when they come back. */
export function createSignerAsks({ person, clock, isVisible, askAgain }: SignerAsksNeeds): SignerAsks {
  const { current, signal, pubkey, signer } = person;

  async function ask<T>(question: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const present = asked.get(person) ?? {
      hasFailed: false,
      isOutdated: false,
      since: clock.steadyMs(),
      ended: new AbortController(),
      waiting: new Set(),
    };
    const { signal: ended } = present.ended;
    asked.set(person, present);
    try {
      const answer = await untilAborted(() => question(ended), ended);
      end(present);
      return answer;
    } catch (error) {
      present.hasFailed = true;
      if (present.isOutdated) end(present);
      if (ended.aborted) askAgain();
      throw error;
    }
  }

  function end(question: Question): void {
    if (asked.get(person) === question) asked.delete(person);
    for (const tell of question.waiting) tell();
    question.waiting.clear();
  }

  function askAnew(): void {
    if (asked.get(person)?.hasFailed) asked.delete(person);
    askAgain();
  }

  return {
    person: {
      current,
      signal,
      pubkey,
      signer: {
        pubkey,
        signEvent: (event, wanted) =>
          ask((ended) => signer.signEvent(event, wanted ? AbortSignal.any([wanted, ended]) : ended)),
        nip44: {
          encrypt: (peer, text) => ask(() => signer.nip44.encrypt(peer, text)),
          decrypt: (peer, text) => ask(() => signer.nip44.decrypt(peer, text)),
        },
      },
    },
    mayAsk() {
      if (!isVisible()) return false;
      const present = asked.get(person);
      present?.waiting.add(askAgain);
      return present === undefined;
    },
    isAsked: () => asked.has(person),
    look() {
      if (!isVisible()) asked.delete(person);
    },
    tryNow() {
      const present = asked.get(person);
      if (present && clock.steadyMs() - present.since >= SHOWN_WITHIN_MS) {
        asked.delete(person);
        present.ended.abort();
      }
      askAnew();
    },
    returned() {
      const present = asked.get(person);
      if (present) present.isOutdated = true;
      present?.waiting.add(askAgain);
      askAnew();
    },
  };
}
