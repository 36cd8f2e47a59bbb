import type { BoardPerson } from '../ports.ts';

/** For what needs the person's signer though they have pressed nothing. */
export type SignerAsks = {
  /** The same person. Whatever asks on their behalf asks this one. */
  readonly person: BoardPerson;
  mayAsk(): boolean;
  /** The window has come into sight, or gone. */
  look(): void;
};

/** Those whose signer has not answered yet, or has refused. They have one for all their boards. */
const asked = new WeakSet<BoardPerson>();

/** Asks only while somebody looks at the window. Whoever has refused is asked again when they come back to it. */
export function createSignerAsks(person: BoardPerson, isVisible: () => boolean): SignerAsks {
  const { current, signal, pubkey, signer } = person;

  async function ask<T>(question: Promise<T>): Promise<T> {
    asked.add(person);
    const answer = await question;
    asked.delete(person);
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
    mayAsk: () => isVisible() && !asked.has(person),
    look() {
      if (!isVisible()) asked.delete(person);
    },
  };
}
