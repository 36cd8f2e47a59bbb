import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { backoffDelay } from '../../../lib/nostr/relay-backoff.ts';
import { type ChatRecord, invitationIn } from './chat-record.ts';
import type { KeptChats } from './kept-chats.ts';

/** Brings the person's invitations to those whom they invite, and to the person's other devices. */
export interface InvitationSender {
  /** Some have not reached any relay. */
  readonly isSending: boolean;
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
};

const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 3_600_000;

export function createInvitationSender(
  life: Pick<Life, 'current' | 'onClose'>,
  { account, clock, kept, isBlocked, publish }: InvitationSenderNeeds,
): InvitationSender {
  let isRunning = false;
  let failures = 0;
  let stopWaiting = () => {};

  const isSending = () => [...kept.all.values()].some(({ unsent }) => unsent.theirs || unsent.mine);

  async function run(): Promise<void> {
    if (isRunning || !life.current()) return;
    isRunning = true;
    stopWaiting();
    try {
      await sendAll();
    } catch (error) {
      console.warn('That an invitation was sent could not be kept:', error);
      return;
    } finally {
      isRunning = false;
    }
    if (!isSending()) failures = 0;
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
    get isSending() {
      return isSending();
    },
    send,
    wake() {
      failures = 0;
      send();
    },
  };
}
