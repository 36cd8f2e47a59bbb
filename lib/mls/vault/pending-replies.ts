import type { VaultContext } from './record-access.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

type ReplyTerms = {
  readonly context: VaultContext;
  /** All fields of the request, in one order. */
  readonly request: string;
  /** Whole seconds: too late at this one. */
  readonly validBefore: number;
  /** Whole seconds: still in time at this one. */
  readonly deadline: number;
};

/** Signatures on their way to the callers that asked for them. Each counts for its request alone, and in this window. */
interface PendingReplies<Reply extends object> {
  /** Gives the reply, unless it comes too late. */
  handOut(reply: Reply, terms: ReplyTerms): VaultResult<Reply>;
  accept(reply: Reply, request: string): VaultResult<Reply>;
}

export function createPendingReplies<Reply extends object>(now: () => number): PendingReplies<Reply> {
  const pending = new WeakMap<Reply, ReplyTerms>();

  function isOpen({ validBefore, deadline }: ReplyTerms): boolean {
    const at = now();
    return Number.isSafeInteger(at) && at >= 0 && at < validBefore && at <= deadline;
  }

  return {
    handOut(reply, terms) {
      if (!isOpen(terms)) return refused('expired');
      pending.set(reply, terms);
      return granted(reply);
    },

    accept(reply, request) {
      const terms = pending.get(reply);
      if (!terms) return refused('unauthorised');
      if (!terms.context.current()) return refused('stale');
      if (terms.request !== request) return refused('replay');
      return isOpen(terms) ? granted(reply) : refused('expired');
    },
  };
}
