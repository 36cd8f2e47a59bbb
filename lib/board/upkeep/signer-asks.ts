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
  /** Has the signer asked anew after a question that failed. */
  askAnew(): void;
  /** The person has signed in again: what their signer from before does not answer, the present one is asked. */
  returned(): void;
};

type Question = {
  /** The signer was away, or the person has refused. */
  hasFailed: boolean;
  /** The person has signed in again since. */
  isOutdated: boolean;
  /** The boards whose turn comes after it. */
  readonly waiting: Set<() => void>;
};

/** For each person the question that their signer has not answered yet, or that failed. All boards of a person share one signer. */
const asked = new WeakMap<BoardPerson, Question>();

/** Has the signer asked only while the person looks at the window. After a refusal, it is asked again when they come back. */
export function createSignerAsks(person: BoardPerson, isVisible: () => boolean, askAgain: () => void): SignerAsks {
  const { current, signal, pubkey, signer } = person;

  async function ask<T>(question: Promise<T>): Promise<T> {
    const present = asked.get(person) ?? { hasFailed: false, isOutdated: false, waiting: new Set() };
    asked.set(person, present);
    try {
      const answer = await question;
      end(present);
      return answer;
    } catch (error) {
      present.hasFailed = true;
      if (present.isOutdated) end(present);
      throw error;
    }
  }

  function end({ waiting }: Question): void {
    asked.delete(person);
    for (const tell of waiting) tell();
    waiting.clear();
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
        signEvent: (event, ended) => ask(signer.signEvent(event, ended)),
        nip44: {
          encrypt: (peer, text) => ask(signer.nip44.encrypt(peer, text)),
          decrypt: (peer, text) => ask(signer.nip44.decrypt(peer, text)),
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
    askAnew,
    returned() {
      const present = asked.get(person);
      if (present) present.isOutdated = true;
      present?.waiting.add(askAgain);
      askAnew();
    },
  };
}
