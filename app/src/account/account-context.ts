import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { AccountMemory, RememberedAccount } from './remembered-account.ts';

/** Who is signed in. The value never changes: it is replaced whole, so whoever holds one can compare it. */
export type Account = Readonly<SignerSession>;

/**
 * Owns the signed-in account. Whatever serves an account registers with its life how it ends, and says here what speaks against
 * ending it now, so that signing out, or leaving the page, names none of them.
 */
export interface AccountContext {
  readonly current: Account | null;
  /** The account that acts here: the current one or, while its signer is away, the last one. */
  readonly remembered: RememberedAccount | null;
  /** Raised whenever the account changes. */
  readonly generation: number;
  /** A sign-in or sign-out is under way. */
  readonly busy: boolean;
  /**
   * Of the account as it stands now, signed out included: another one after each change. The next account waits until
   * everything in it has ended.
   */
  readonly life: Life;
  onChange(listener: () => void): () => void;

  /**
   * `ask` says what the person must do first, such as "Leave the room", or null. It stands in sentences before
   * "before signing out.".
   */
  beforeEnd(ask: () => string | null): () => void;
  firstToDo(): string | null;

  /** Runs one sign-in or sign-out at a time. Gives undefined at once while another is under way. */
  exclusively<T>(work: () => Promise<T>): Promise<T | undefined>;
  /** Ends the account's life, then puts the next one in its place. The signer before is the caller's to close. */
  replace(next: Account | null): Promise<void>;
  /** After `replace(null)`: the person has signed out, and nobody acts here any more. */
  forget(): void;
}

export function createAccountContext(memory: AccountMemory): AccountContext {
  const listeners = createListeners('account');
  const questions = new Set<() => string | null>();
  let current: Account | null = null;
  let remembered = memory.read();
  let generation = 0;
  let busy = false;
  let life = createLife();

  function remember(account: RememberedAccount | null): void {
    remembered = account;
    memory.write(account);
  }

  /** Resolves when everything that served the account before has ended. */
  async function change(to: Account | null): Promise<void> {
    const before = life;
    life = createLife();
    current = to;
    if (to) remember({ pubkey: to.pubkey, method: to.method });
    generation++;
    const ended = before.close();
    listeners.tell();
    await ended;
  }

  return {
    get current() {
      return current;
    },
    get remembered() {
      return remembered;
    },
    get generation() {
      return generation;
    },
    get busy() {
      return busy;
    },
    get life() {
      return life;
    },
    onChange: listeners.add,
    beforeEnd(ask) {
      questions.add(ask);
      return () => void questions.delete(ask);
    },
    firstToDo() {
      for (const ask of questions) {
        const answer = ask();
        if (answer) return answer;
      }
      return null;
    },
    async exclusively(work) {
      if (busy) return undefined;
      busy = true;
      listeners.tell();
      try {
        return await work();
      } finally {
        busy = false;
        listeners.tell();
      }
    },
    async replace(next) {
      await change(null);
      if (next) await change(Object.freeze({ ...next }));
    },
    forget() {
      remember(null);
      listeners.tell();
    },
  };
}
