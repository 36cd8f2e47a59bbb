import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { backoffDelay } from '../../../lib/nostr/relay-backoff.ts';
import { type ChatRecord, invitationIn } from './chat-record.ts';
import type { KeptChats } from './kept-chats.ts';

/** Brings the person's invitations to those whom they invite, and to the person's other devices. */
export interface InvitationSender {
  /** The rooms of those that have reached no relay for a while. */
  readonly late: ReadonlySet<string>;
  /** Tries at once all that waits, and then ever more rarely. */
  send(): void;
  /** The same, for when there may be a connection again. */
  wake(): void;
}

export type InvitationSenderNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly kept: Pick<KeptChats, 'all' | 'change'>;
  isBlocked(pubkey: string): boolean;
  /** Rejects when none of that person's relays takes it. */
  publish(event: NostrEvent, reader: string): Promise<void>;
  /** Told when one has waited for a while. */
  onLate(): void;
};

const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 3_600_000;
/** Relays take a moment. */
const LATE_AFTER_MS = 10_000;

export function createInvitationSender(
  life: Pick<Life, 'current' | 'onClose'>,
  { account, clock, kept, isBlocked, publish, onLate }: InvitationSenderNeeds,
): InvitationSender {
  let isRunning = false;
  let failures = 0;
  let stopWaiting = () => {};

  /** By their rooms, since when they wait, by the steady clock. */
  const waitingSince = new Map<string, number>();

  /** What is for somebody blocked never leaves. */
  const waiting = () =>
    [...kept.all].flatMap(([roomId, record]) => {
      const { theirs, mine } = record.unsent;
      return mine || (theirs && !isBlocked(invitationIn(record, account).recipient)) ? [roomId] : [];
    });

  function watchWaiting(): void {
    const now = waiting();
    for (const roomId of waitingSince.keys()) if (!now.includes(roomId)) waitingSince.delete(roomId);
    const fresh = now.filter((roomId) => !waitingSince.has(roomId));
    for (const roomId of fresh) waitingSince.set(roomId, clock.steadyMs());
    if (fresh.length > 0) clock.later(() => life.current() && onLate(), LATE_AFTER_MS);
  }

  async function run(): Promise<void> {
    if (isRunning || !life.current()) return;
    isRunning = true;
    stopWaiting();
    watchWaiting();
    try {
      await sendAll();
    } catch (error) {
      console.warn('That an invitation was sent could not be kept:', error);
      return;
    } finally {
      isRunning = false;
    }
    if (waiting().length === 0) failures = 0;
    else if (life.current()) {
      stopWaiting = clock.later(send, backoffDelay(++failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS));
    }
  }
  const send = () => void run();

  /** One whose relays are gone holds up no other. */
  async function sendAll(): Promise<void> {
    for (const [roomId, record] of kept.all) {
      const { recipient } = invitationIn(record, account);
      if (!isBlocked(recipient)) await sendCopy(roomId, 'theirs', recipient);
      await sendCopy(roomId, 'mine', account);
    }
  }

  async function sendCopy(roomId: string, copy: keyof ChatRecord['unsent'], reader: string): Promise<void> {
    const event = kept.all.get(roomId)?.unsent[copy];
    if (!event) return;
    const isOut = await publish(event, reader).then(
      () => true,
      () => false,
    );
    const left = kept.all.get(roomId)?.unsent;
    if (isOut && left) await kept.change(roomId, { unsent: { ...left, [copy]: null } });
  }

  life.onClose(() => stopWaiting());
  return {
    get late() {
      const isLate = (roomId: string) =>
        clock.steadyMs() - (waitingSince.get(roomId) ?? Number.POSITIVE_INFINITY) >= LATE_AFTER_MS;
      return new Set(waiting().filter(isLate));
    },
    send,
    wake() {
      failures = 0;
      send();
    },
  };
}
