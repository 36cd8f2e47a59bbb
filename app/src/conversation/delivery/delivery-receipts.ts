import { type DeliveryReceipt, RECEIPT_LIFE_SECONDS, receiptIdHash } from '../../../../lib/chat/delivery-receipt.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { isFiniteNumber, isHexKey, isRecord } from '../../../../lib/check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

/** A recipient has a message on one of their devices. */
export type Delivery = {
  readonly participant: string;
  /** A program, not a person. */
  readonly agent: boolean;
  /** When the recipient first confirmed it. */
  readonly at: Seconds;
};

/** Who has received what this person wrote in one room. */
export interface DeliveryReceipts {
  /** The time from which the room's receipts are worth reading. */
  since(): Seconds;
  /** Messages of this person. What others said about them before counts from now on. */
  own(messages: readonly Pick<ChatMessage, 'id' | 'sentAt'>[]): void;
  receipt(receipt: Pick<DeliveryReceipt, 'participant' | 'agent' | 'createdAt' | 'got'>): void;
  delivered(messageId: string): readonly Delivery[];
  onChange(listener: () => void): () => void;
  /** Keeps what is not kept yet. */
  close(): void;
}

export type DeliveryReceiptsNeeds = {
  /** The records of the person who is in the room. */
  readonly store: PersonStore;
  readonly roomId: string;
  /** This person, whose own devices confirm nothing. */
  readonly participant: string;
  /** Whether this person keeps the room. Receipts then also tell them of members who only read. */
  readonly keepsRoom?: boolean;
  readonly clock: Clock;
};

/** The deliveries by `receiptIdHash`: receipts name messages by nothing else. */
type Deliveries = Map<string, readonly Delivery[]>;

const OVERLAP_SECONDS = 600;
const BEFORE_SENDING_SECONDS = 60;
const MOST_WAITING = 1000;
const MOST_MESSAGES = 500;
const MOST_KEPT_DELIVERIES = 10_000;
/** Receipts come in bursts. */
const SAVE_AFTER_MS = 1000;

export function createDeliveryReceipts(needs: DeliveryReceiptsNeeds): DeliveryReceipts {
  const { store, roomId, participant: self, keepsRoom = false, clock } = needs;
  const key = `quendle.delivered.v1.${roomId}`;
  const received: Deliveries = readRecord(store, key, readDeliveries) ?? new Map();
  /** About messages that this device has not seen yet. */
  const waiting: Deliveries = new Map();
  const hashes = new Map<string, string>();
  const changes = createListeners();
  let oldestOwn: number | null = null;
  let stopSaving: (() => void) | null = null;

  function hashOf(messageId: string): string {
    const hash = hashes.get(messageId) ?? receiptIdHash(messageId);
    hashes.set(messageId, hash);
    return hash;
  }

  function save(): void {
    stopSaving?.();
    stopSaving = null;
    try {
      writeRecord(store, key, newestOf(received));
    } catch (error) {
      console.warn('Who has received the messages of a room could not be kept:', error);
    }
  }

  function changed(): void {
    stopSaving ??= clock.later(save, SAVE_AFTER_MS);
    changes.tell();
  }

  return {
    since() {
      const now = nowSeconds(clock);
      const times = [...received.values()].flat().map(({ at }) => at);
      const newest = times.reduce((latest, at) => Math.max(latest, at), 0);
      const beforeOwn = oldestOwn === null ? now : oldestOwn - BEFORE_SENDING_SECONDS;
      const from = newest > 0 ? newest - OVERLAP_SECONDS : keepsRoom ? 0 : beforeOwn;
      return Math.min(now, Math.max(from, now - RECEIPT_LIFE_SECONDS));
    },
    own(messages) {
      let hasChanged = false;
      for (const { id, sentAt } of messages) {
        oldestOwn = Math.min(oldestOwn ?? sentAt, sentAt);
        const hash = hashOf(id);
        const said = waiting.get(hash);
        if (!received.has(hash)) received.set(hash, said ?? []);
        hasChanged ||= said !== undefined;
        waiting.delete(hash);
      }
      if (hasChanged) changed();
    },
    receipt({ participant, agent, createdAt, got }) {
      if (participant === self) return;
      let hasChanged = false;
      for (const hash of got) {
        const holder = received.has(hash) ? received : waiting;
        const before = holder.get(hash) ?? [];
        const known = before.find((each) => each.participant === participant);
        if (known && known.at <= createdAt) continue;
        const others = before.filter((each) => each !== known);
        holder.set(hash, [...others, { participant, agent: agent || (known?.agent ?? false), at: createdAt }]);
        hasChanged ||= holder === received;
        if (waiting.size > MOST_WAITING) waiting.delete(waiting.keys().next().value ?? '');
      }
      if (hasChanged) changed();
    },
    delivered: (messageId) => received.get(hashOf(messageId)) ?? [],
    onChange: changes.add,
    close() {
      if (stopSaving) save();
    },
  };
}

type Kept = {
  readonly people: readonly Pick<Delivery, 'participant' | 'agent'>[];
  readonly messages: readonly unknown[];
};

/** Each person once: keys are long, and the same ones receive every message. */
function newestOf(received: Deliveries): Kept {
  const people = new Map<string, { readonly number: number; readonly agent: boolean }>();
  const messages: unknown[] = [];
  let left = MOST_KEPT_DELIVERIES;
  const newestFirst = [...received].filter(([, deliveries]) => deliveries.length > 0).reverse();
  for (const [hash, deliveries] of newestFirst.slice(0, MOST_MESSAGES)) {
    left -= deliveries.length;
    if (left < 0) break;
    const said = deliveries.map(({ participant, agent, at }) => {
      const person = people.get(participant) ?? { number: people.size, agent };
      people.set(participant, person);
      return [person.number, at];
    });
    messages.unshift([hash, said]);
  }
  return { people: Array.from(people, ([participant, { agent }]) => ({ participant, agent })), messages };
}

function readDeliveries(value: unknown): Deliveries | null {
  if (!isRecord(value) || !Array.isArray(value.people) || !Array.isArray(value.messages)) return null;
  const { people, messages } = value;
  const received: Deliveries = new Map();
  for (const message of messages) {
    if (!Array.isArray(message) || typeof message[0] !== 'string' || !Array.isArray(message[1])) return null;
    const deliveries = message[1].map((said) => readDelivery(said, people));
    received.set(
      message[0],
      deliveries.filter((each) => each !== null),
    );
  }
  return received;
}

function readDelivery(value: unknown, people: readonly unknown[]): Delivery | null {
  if (!Array.isArray(value) || !isFiniteNumber(value[1])) return null;
  const person = people[value[0]];
  if (!isRecord(person) || !isHexKey(person.participant)) return null;
  return { participant: person.participant, agent: person.agent === true, at: value[1] };
}
