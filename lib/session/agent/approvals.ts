/*
 * Keeps a program's open questions in one map and turns the members' answers into promises. `ask`
 * enters a question and sends it, `take` checks an answer against the map, and the first that
 * passes settles the question. The timer, a failed sending and `close` settle it as expired by the
 * same path. Once settled, an id is free again, and later answers to it are reported as unknown.
 */
import type { OperationOf } from '../../chat/control-message.ts';
import type { ChatMessage } from '../../chat/message.ts';
import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../flow/clock.ts';

export type ApprovalRequest = {
  readonly id?: string | undefined;
  readonly text: string;
  readonly options?: readonly string[] | undefined;
  readonly ttlSeconds?: Seconds | undefined;
};

export type Approval = {
  readonly id: string;
  readonly verdict: string;
  /** Undefined when the question has expired. */
  readonly by?: string | undefined;
  readonly note?: string | undefined;
  readonly at: Seconds;
  /**
   * Separates a time-out from an answer, as an option may itself be named 'expired'.
   */
  readonly expired: boolean;
};

export type IgnoredAnswer = Pick<Approval, 'id' | 'verdict'> & {
  readonly by: string;
  readonly reason: 'unknown request' | 'not an approver' | 'expired' | 'not an option';
};

export type ApprovalsNeeds = {
  readonly clock: Clock;
  /** Sends the question to all members. */
  say(question: OperationOf<'approval-request'>): Promise<unknown>;
  mayApprove(participant: string): boolean;
  /** How long a question stays open that has no time of its own. */
  readonly patienceSeconds?: Seconds | undefined;
  readonly onIgnored?: ((answer: IgnoredAnswer) => void) | undefined;
};

export type Approvals = {
  /** Resolves with the first valid answer, or when the time is over. Rejects when the question could not be sent. */
  ask(request: ApprovalRequest): Promise<Approval>;
  isOpen(id: string): boolean;
  take(answer: OperationOf<'approval'>, said: Pick<ChatMessage, 'participant' | 'sentAt'>): void;
  /** All open questions expire. */
  close(): void;
};

type Question = {
  readonly options: readonly string[];
  readonly expiresAt: Seconds;
  settle(approval: Approval): void;
};

const ANSWERS = ['approve', 'decline'];
const DEFAULT_SECONDS = 600;

/** Asks a program's questions, which members with the right to decide for it can answer. */
export function createApprovals(needs: ApprovalsNeeds): Approvals {
  const { clock, say, mayApprove, patienceSeconds = DEFAULT_SECONDS, onIgnored } = needs;
  const open = new Map<string, Question>();
  const expired = (id: string): Approval => ({ id, verdict: 'expired', at: nowSeconds(clock), expired: true });

  // The first reason that applies is reported: a late answer from someone without the right gives
  // 'not an approver'. An answer sent in the very second of `expiresAt` still counts.
  function reasonAgainst(
    { id, verdict }: OperationOf<'approval'>,
    { participant, sentAt }: Pick<ChatMessage, 'participant' | 'sentAt'>,
  ): IgnoredAnswer['reason'] | null {
    const question = open.get(id);
    if (!question) return 'unknown request';
    if (!mayApprove(participant)) return 'not an approver';
    if (sentAt > question.expiresAt) return 'expired';
    return question.options.includes(verdict) ? null : 'not an option';
  }

  return {
    async ask({ id = toHex(randomBytes(8)), text, options = ANSWERS, ttlSeconds = patienceSeconds }) {
      // Written as a negation so that NaN fails too.
      if (!(ttlSeconds > 0) || !Number.isFinite(ttlSeconds)) throw new Error('ttlSeconds must be positive');
      if (open.has(id)) throw new Error(`approval ${id} is already open`);
      // Rounded up to whole seconds, while the timer keeps the exact length: for 1.5 the timer
      // runs 1500 ms and `expiresAt` is 2 seconds ahead.
      const expiresAt = nowSeconds(clock) + Math.ceil(ttlSeconds);
      const offered = [...new Set(options)];
      const outcome = new Promise<Approval>((resolve) => {
        const stopWaiting = clock.later(() => open.get(id)?.settle(expired(id)), ttlSeconds * 1000);
        const settle = (approval: Approval) => {
          stopWaiting();
          open.delete(id);
          resolve(approval);
        };
        // Entered before the question is sent, so that an answer arriving during `say` finds it.
        open.set(id, { options: offered, expiresAt, settle });
      });
      try {
        await say({ op: 'approval-request', id, text, options: offered, expiresAt });
      } catch (error) {
        // Removes the question and its timer. The caller gets the error, not this outcome.
        open.get(id)?.settle(expired(id));
        throw error;
      }
      return outcome;
    },
    isOpen: (id) => open.has(id),
    take(answer, said) {
      const { id, verdict, note } = answer;
      const { participant: by, sentAt } = said;
      const reason = reasonAgainst(answer, said);
      if (reason) onIgnored?.({ id, by, verdict, reason });
      else open.get(id)?.settle({ id, verdict, by, note, at: sentAt, expired: false });
    },
    close() {
      // Each settle deletes its own entry during the loop, which a Map allows.
      for (const [id, { settle }] of open) settle(expired(id));
    },
  };
}
