import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { AccountMemory, RememberedAccount } from './remembered-account.ts';

/** The signed-in account. The value never changes: it is replaced whole, so a caller that holds one can compare it. */
export type Account = Readonly<SignerSession>;

/**
 * Owns the signed-in account. Whatever serves an account registers with its life how it ends, and says here what speaks against
 * ending it now, so that signing out, or leaving the page, names none of them.
 */
export interface AccountContext {
  readonly current: Account | null;
  /** The account that acts here: the current one or, while its signer is away, the last one. */
  readonly remembered: RememberedAccount | null;
  /** The last account was signed out by the person. No account is signed in again without a choice of theirs. */
  readonly hasSignedOut: boolean;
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
   * `ask` says what the person must do first, such as "Save your recording", or null. It stands in sentences before
   * "before signing out.".
   */
  beforeEnd(ask: () => string | null): () => void;
  firstToDo(): string | null;
  /** `ask` tells whether the person is in a room that another account would end. */
  whileInRoom(ask: () => boolean): () => void;
  readonly isInRoom: boolean;

  /** Runs one sign-in or sign-out at a time. Gives undefined at once while another is under way. */
  exclusively<T>(work: () => Promise<T>): Promise<T | undefined>;
  /** Ends the account's life, then puts the person's choice in its place. The signer before is the caller's to close. */
  replace(next: Account | null): Promise<void>;
  /** Signs in an account that comes back by itself. That is no choice: new windows begin as they would have. */
  resume(next: Account): Promise<void>;
  /** Names the account that acts here until its signer is back, where none was named yet. */
  recall(account: RememberedAccount): void;
  /** Signs the account out. That is written down before anything is waited for. */
  signOut(): Promise<void>;
}

export function createAccountContext(memory: AccountMemory): AccountContext {
  const listeners = createListeners('account');
  const questions = new Set<() => string | null>();
  const stays = new Set<() => boolean>();
  let current: Account | null = null;
  let named = memory.read();
  let generation = 0;
  let busy = false;
  let life = createLife();

  function remember({ pubkey, method }: RememberedAccount, isChosen: boolean): void {
    named = { pubkey, method };
    memory.write(named, isChosen);
  }

  /** Resolves when everything that served the account before has ended. */
  async function change(to: Account | null, isChosen = false): Promise<void> {
    const before = life;
    life = createLife();
    current = to;
    if (to) remember(to, isChosen);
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
      return named ?? null;
    },
    get hasSignedOut() {
      return named === null;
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
    whileInRoom(ask) {
      stays.add(ask);
      return () => void stays.delete(ask);
    },
    get isInRoom() {
      return [...stays].some((ask) => ask());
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
      if (next) await change(Object.freeze({ ...next }), true);
    },
    async resume(next) {
      await change(null);
      await change(Object.freeze({ ...next }));
    },
    recall(account) {
      remember(account, false);
      listeners.tell();
    },
    signOut() {
      if (named) memory.forget(named);
      named = null;
      return change(null);
    },
  };
}
