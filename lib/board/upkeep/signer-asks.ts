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
};

/**
 * The people whose signer has not answered yet, or who have refused, with the boards that wait. All boards of a person share one signer.
 */
const asked = new WeakMap<BoardPerson, Set<() => void>>();

/** Has the signer asked only while the person looks at the window. After a refusal, it is asked again when they come back. */
export function createSignerAsks(person: BoardPerson, isVisible: () => boolean, askAgain: () => void): SignerAsks {
  const { current, signal, pubkey, signer } = person;

  async function ask<T>(question: Promise<T>): Promise<T> {
    const waiting = asked.get(person) ?? new Set();
    asked.set(person, waiting);
    const answer = await question;
    asked.delete(person);
    for (const tell of waiting) tell();
    waiting.clear();
    return answer;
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
      const waiting = asked.get(person);
      waiting?.add(askAgain);
      return waiting === undefined;
    },
    isAsked: () => asked.has(person),
    look() {
      if (!isVisible()) asked.delete(person);
    },
  };
}
