import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { PublishEvidence, RelayEvidence } from '../../../../lib/nostr/delivery-evidence.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { PoolView } from '../../relays/pool-view.ts';

/** `not-kept`: relays took the message, and none of them has it any more. */
export type CheckState = 'checking' | 'sent' | 'not-kept';

/** What became of the messages that were sent on this visit. A relay's "OK" alone is a promise. */
export interface DeliveryChecks {
  /** A relay has taken this message. Whether any keeps it is known later, and again after each retry. */
  note(messageId: string, event: NostrEvent, onKnown?: (isKept: boolean) => void): void;
  /** Null for messages that were not sent on this visit. */
  stateOf(messageId: string): CheckState | null;
  /** Sends a message once more that was not kept. Rejects when no relay takes it. */
  retry(messageId: string): Promise<void>;
  onChange(listener: () => void): () => void;
  close(): void;
}

export type DeliveryCheckNeeds = {
  readonly clock: Clock;
  readonly relays: Pick<PoolView, 'publishEvidence' | 'askBack'>;
  publish(event: NostrEvent): Promise<unknown>;
};

type Check = {
  readonly event: NostrEvent;
  readonly since: number;
  readonly onKnown: ((isKept: boolean) => void) | undefined;
  hasAskedBack: boolean;
  state: CheckState;
};

const LOOK_MS = 500;
/** By then the pool has had an answer where it asks by itself. */
const ASK_BACK_AFTER_MS = 5_000;
/** Relays that cannot be reached are given up before. Whoever has not answered by now will not. */
const LONGEST_CHECK_MS = 45_000;

export function createDeliveryChecks({ clock, relays, publish }: DeliveryCheckNeeds): DeliveryChecks {
  const checks = new Map<string, Check>();
  const changes = createListeners();
  const { tell } = changes;
  let stopLooking: (() => void) | null = null;
  let isClosed = false;

  function look(): void {
    const open = [...checks.values()].filter(({ state }) => state === 'checking');
    for (const check of open) {
      check.state = examine(check);
      if (check.state !== 'checking') check.onKnown?.(check.state === 'sent');
    }
    const stillOpen = open.filter(({ state }) => state === 'checking');
    if (stillOpen.length === 0) {
      stopLooking?.();
      stopLooking = null;
    }
    if (stillOpen.length < open.length) tell();
  }

  function examine(check: Check): CheckState {
    const { event, since } = check;
    const waited = clock.nowMs() - since;
    const evidence = relays.publishEvidence(event.id);
    const state = evidence ? judge(evidence) : 'checking';
    // a relay took it, and none says that it is gone
    if (state === 'checking' && waited >= LONGEST_CHECK_MS) return 'sent';
    if (state === 'checking' && !check.hasAskedBack && waited >= ASK_BACK_AFTER_MS) {
      check.hasAskedBack = true;
      relays.askBack(event.id);
    }
    return state;
  }

  function begin(messageId: string, event: NostrEvent, onKnown?: Check['onKnown']): void {
    if (isClosed) return;
    checks.set(messageId, { event, since: clock.nowMs(), onKnown, hasAskedBack: false, state: 'checking' });
    stopLooking ??= every(clock, LOOK_MS, look);
    tell();
    look();
  }

  return {
    note: begin,
    stateOf: (messageId) => checks.get(messageId)?.state ?? null,
    async retry(messageId) {
      const check = checks.get(messageId);
      if (check?.state !== 'not-kept') return;
      check.state = 'checking';
      tell();
      try {
        await publish(check.event);
      } catch (error) {
        check.state = 'not-kept';
        tell();
        throw error;
      }
      if (checks.get(messageId) === check) begin(messageId, check.event, check.onKnown);
    },
    onChange: changes.add,
    close() {
      isClosed = true;
      checks.clear();
      stopLooking?.();
    },
  };
}

/** One relay that keeps the message is enough. */
export function judge({ pending, relays }: Pick<PublishEvidence, 'pending' | 'relays'>): CheckState {
  if (relays.some(hasIt)) return 'sent';
  const promised = relays.filter(({ acked }) => acked);
  const isGone = pending === 0 && promised.length > 0 && promised.every(({ found }) => found === false);
  return isGone ? 'not-kept' : 'checking';
}

const hasIt = ({ found, acked, keeps, readable }: RelayEvidence) => found ?? (acked && (keeps || !readable));
