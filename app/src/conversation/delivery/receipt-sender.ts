import { MAX_RECEIPT_IDS, RECEIPT_LIFE_SECONDS, receiptIdHash } from '../../../../lib/chat/delivery-receipt.ts';
import { type ChatMessage, isPlainMessage } from '../../../../lib/chat/message.ts';
import type { ReceiptExchange } from '../../../../lib/chat/receipt-exchange.ts';
import { isFiniteNumber, isRecord } from '../../../../lib/check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { readRecord, unlessSealed, writeRecord } from '../../records/records.ts';
import type { DeviceStore, PersonStore } from '../../records/stores.ts';

/** Tells the others in a room that their messages have reached this device. */
export interface ReceiptSender {
  /** What stands in the conversation now. */
  received(messages: readonly ChatMessage[]): void;
  close(): void;
}

export type ReceiptSenderNeeds = {
  /** Of whoever is in the room. */
  readonly store: PersonStore;
  readonly roomId: string;
  readonly participant: string;
  readonly clock: Clock;
  /** From 0 to below 1. */
  readonly random: () => number;
  readonly confirm: ReceiptExchange['confirm'];
  /** The person may have switched receipts off. */
  readonly isOn: () => boolean;
};

/** What this device has confirmed, with the time at which each message was sent. */
type Confirmed = { readonly since: Seconds; readonly messages: ReadonlyMap<string, number> };

const FIRST_WAIT_MS = 2000;
/** So that not everybody speaks at once. */
const RANDOM_WAIT_MS = 4000;
const PAUSE_MS = 30_000;
const MOST_ATTEMPTS = 8;
/** The clean-up of a room finds no more of one second. */
const MOST_RECEIPTS_A_SECOND = 8;
const BEFORE_JOINING_SECONDS = 60;
const MOST_KEPT = 5000;
const SWITCH = 'quendle.delivery-receipts';

/** The person's switch on this device: "off" tells nobody what has arrived here. What cannot be read may have been that. */
export const areReceiptsOn = (settings: DeviceStore): boolean =>
  unlessSealed(() => settings.get(SWITCH) !== 'off', false);

export const switchReceipts = (settings: DeviceStore, on: boolean): void => settings.set(SWITCH, on ? 'on' : 'off');

export function createReceiptSender(needs: ReceiptSenderNeeds): ReceiptSender {
  const { store, participant, clock, random, confirm, isOn } = needs;
  const key = `quendle.delivery-acks.v1.${needs.roomId}`;
  /** Messages to confirm, with the attempts that failed. */
  const due = new Map<string, { readonly sentAt: Seconds; failures: number }>();
  /** The conversation is handed over whole with each change of it. */
  const seen = new Set<string>();
  const read = () => readRecord(store, key, readConfirmed);
  const kept = read();
  /** Nobody hears of what was said before this device first came into the room. */
  let confirmed: Confirmed = kept ?? { since: nowSeconds(clock) - BEFORE_JOINING_SECONDS, messages: new Map() };
  let lastAt = Number.NEGATIVE_INFINITY;
  let stopTimer: (() => void) | null = null;
  let isClosed = false;

  function keep(): void {
    const oldest = nowSeconds(clock) - RECEIPT_LIFE_SECONDS;
    const messages = [...confirmed.messages].filter(([, sentAt]) => sentAt >= oldest).slice(-MOST_KEPT);
    confirmed = { ...confirmed, messages: new Map(messages) };
    try {
      writeRecord(store, key, { since: confirmed.since, messages });
    } catch (error) {
      console.warn('What a room was told of arrived messages could not be kept:', error);
    }
  }

  const ready = () => [...due].filter(([, { failures }]) => failures < MOST_ATTEMPTS).map(([id]) => id);

  function schedule(): void {
    if (stopTimer || isClosed || ready().length === 0) return;
    const pause = lastAt + PAUSE_MS - clock.nowMs();
    stopTimer = clock.later(() => void send(), Math.max(FIRST_WAIT_MS + random() * RANDOM_WAIT_MS, pause));
  }

  async function send(): Promise<void> {
    // another window of this device may have spoken since
    confirmed = read() ?? confirmed;
    for (const id of due.keys()) if (confirmed.messages.has(receiptIdHash(id))) due.delete(id);
    const ids = isOn() ? ready() : [];
    lastAt = clock.nowMs();
    const createdAt = nowSeconds(clock);
    const batches = Array.from({ length: MOST_RECEIPTS_A_SECOND }, (_, index) =>
      ids.slice(index * MAX_RECEIPT_IDS, (index + 1) * MAX_RECEIPT_IDS),
    ).filter((batch) => batch.length > 0);
    await Promise.all(batches.map((batch, index) => sendBatch(batch, createdAt, index)));
    if (batches.length > 0) keep();
    stopTimer = null;
    if (isOn()) schedule();
  }

  async function sendBatch(ids: readonly string[], createdAt: Seconds, index: number): Promise<void> {
    try {
      await confirm(ids, createdAt, index);
      const sent = ids.map((id) => [receiptIdHash(id), due.get(id)?.sentAt ?? createdAt] as const);
      confirmed = { ...confirmed, messages: new Map([...confirmed.messages, ...sent]) };
      for (const id of ids) due.delete(id);
    } catch (error) {
      const failed = ids.flatMap((id) => due.get(id) ?? []);
      for (const message of failed) message.failures++;
      const isGivenUp = failed.some(({ failures }) => failures === MOST_ATTEMPTS);
      if (isGivenUp) console.warn('A room could not be told what has arrived:', error);
    }
  }

  if (!kept) keep();
  return {
    received(messages) {
      const oldest = Math.max(confirmed.since, nowSeconds(clock) - RECEIPT_LIFE_SECONDS);
      for (const message of messages) {
        const { id, sentAt } = message;
        if (seen.has(id)) continue;
        seen.add(id);
        if (message.participant === participant || sentAt < oldest || !isPlainMessage(message)) continue;
        if (!confirmed.messages.has(receiptIdHash(id))) due.set(id, { sentAt, failures: 0 });
      }
      if (isOn()) schedule();
    },
    close() {
      isClosed = true;
      stopTimer?.();
    },
  };
}

function readConfirmed(value: unknown): Confirmed | null {
  if (!isRecord(value) || !isFiniteNumber(value.since) || !Array.isArray(value.messages)) return null;
  const messages = value.messages.filter(
    (each): each is [string, number] => Array.isArray(each) && typeof each[0] === 'string' && isFiniteNumber(each[1]),
  );
  return { since: value.since, messages: new Map(messages) };
}
