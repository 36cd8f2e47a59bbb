import type { BoardPerson } from '../ports.ts';

/** For what needs the person's signer though they have pressed nothing. */
export type SignerAsks = {
  /** The same person. Whatever asks on their behalf asks this one. */
  readonly person: BoardPerson;
  /** Whoever may not ask now is told once the signer has answered what it was asked before. */
  mayAsk(): boolean;
  /** It has not answered yet, or the person has refused. */
  isAsked(): boolean;
  /** The window has come into sight, or gone. */
  look(): void;
};

/** Those whose signer has not answered yet, or has refused, with the boards that wait for it. They have one signer for all of these. */
const asked = new WeakMap<BoardPerson, Set<() => void>>();

/** Asks only while somebody looks at the window. Whoever has refused is asked again when they come back to it. */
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
