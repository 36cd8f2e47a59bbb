import type { Owner } from '../../../lib/flow/attempt.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { AccountMemory, RememberedAccount } from './remembered-account.ts';

/** Who is signed in. The value never changes: it is replaced whole, so whoever holds one can compare it. */
export type Account = Readonly<SignerSession>;

/**
 * Owns the signed-in account. Whatever serves an account says here how it closes and what speaks against closing it now, so
 * that signing out, or leaving the page, names none of them.
 */
export interface AccountContext {
  readonly current: Account | null;
  /** The account that acts here: the current one or, while its signer is away, the last one. */
  readonly remembered: RememberedAccount | null;
  /** Raised whenever the account changes. */
  readonly generation: number;
  /** A sign-in or sign-out is under way. */
  readonly busy: boolean;
  /** Makes the account as it stands now, signed out included, the owner of attempts. */
  owner(): Owner;
  onChange(listener: () => void): () => void;

  /** Runs when the account changes, last registered first. The next account waits for it. */
  onEnd(close: () => unknown): void;
  /**
   * `ask` says what the person must do first, such as "Leave the room", or null. It stands in sentences before
   * "before signing out.".
   */
  beforeEnd(ask: () => string | null): () => void;
  firstToDo(): string | null;

  /** Runs one sign-in or sign-out at a time. Gives undefined at once while another is under way. */
  exclusively<T>(work: () => Promise<T>): Promise<T | undefined>;
  /** Closes what served the account, then puts the next one in its place. The signer before is the caller's to close. */
  replace(next: Account | null): Promise<void>;
  /** After `replace(null)`: the person has signed out, and nobody acts here any more. */
  forget(): void;
}

export function createAccountContext(memory: AccountMemory): AccountContext {
  const listeners = new Set<() => void>();
  const questions = new Set<() => string | null>();
  let closing: (() => unknown)[] = [];
  let current: Account | null = null;
  let remembered = memory.read();
  let generation = 0;
  let busy = false;
  let end = new AbortController();

  const announce = () => {
    for (const listener of listeners) listener();
  };

  function remember(account: RememberedAccount | null): void {
    remembered = account;
    memory.write(account);
  }

  function change(to: Account | null): void {
    current = to;
    if (to) remember({ pubkey: to.pubkey, method: to.method });
    generation++;
    end.abort();
    end = new AbortController();
    announce();
  }

  async function closeAll(): Promise<void> {
    const those = closing.reverse();
    closing = [];
    for (const close of those) {
      try {
        await close();
      } catch (error) {
        console.warn('Closing what served an account failed in part:', error);
      }
    }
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
    owner() {
      const { signal } = end;
      return { current: () => !signal.aborted, signal };
    },
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    onEnd: (close) => void closing.push(close),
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
      announce();
      try {
        return await work();
      } finally {
        busy = false;
        announce();
      }
    },
    async replace(next) {
      change(null);
      await closeAll();
      if (next) change(Object.freeze({ ...next }));
    },
    forget() {
      remember(null);
      announce();
    },
  };
}
