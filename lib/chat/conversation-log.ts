import { randomBytes, toHex, wipe } from '../crypto/bytes.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import type { RoomPolicy, RozudovProof } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { hexEquals } from '../room/hex.ts';
import { KINDS } from '../room/kinds.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import { deriveChannel, type ScopeKey } from '../room/room-keys.ts';
import { composeMessage, type MessageOptions } from './compose-message.ts';
import { parseChatEvent, sealChatMessage } from './envelope.ts';
import { ConversationClosedError, CredentialExpiredError } from './errors.ts';
import { createHeldMessages, MAX_MESSAGES_A_MINUTE, MINUTE_SECONDS } from './held-messages.ts';
import { type ChatMessage, messageKey, refOf } from './message.ts';
import { createMessageIntake } from './message-intake.ts';
import { createOlderMessages } from './older-messages.ts';

/** One conversation of a room, its own chat or a named channel, as this device sees it. */
export type ConversationLog = {
  /** The `d` tag of this conversation's events. */
  readonly stream: string;
  readonly closed: boolean;
  readonly readOnly: boolean;
  /** Resolves when the relays have sent what they hold, or are not waited for any longer. */
  readonly firstAnswer: Promise<void>;
  /** Whether asking for older messages may bring some. */
  readonly hasOlder: boolean;
  /** In order of time, without those of blocked people. The same array until something changes. */
  messages(): readonly ChatMessage[];
  /** Told once for a burst of changes. Gives the end of the subscription. */
  onChange(listener: (messages: readonly ChatMessage[]) => void): () => void;
  /** Somebody was blocked or unblocked. */
  refreshPolicy(): void;
  /** Gives how many came. A second call while one runs gets the same answer. */
  loadOlder(limit?: number): Promise<number>;
  /**
   * Seals a message without sending it. Throws `CredentialExpiredError` when the device's pass has run out,
   * `ConversationClosedError` when the room's key has changed, else an `Error` with the sentence to show.
   */
  prepare(text: string, options?: MessageOptions): PreparedMessage;
  /** Prepares and publishes, and renews the device's pass once when it had run out. */
  send(text: string, options?: MessageOptions): Promise<void>;
  /** The device's renewed pass. */
  setCredential(credential: NostrEvent): void;
  setDisplayName(name: string): void;
  /** The room has moved to a key that this device does not hold yet: reads on, and refuses to send. */
  stopSending(): void;
  /** For good. May be called twice. */
  close(): void;
};

export type PreparedMessage = {
  readonly message: ChatMessage;
  readonly event: NostrEvent;
  /**
   * Settles as the transport's publication does; the message then stands in the log at once. May be called again after a
   * failure. Fails with `ConversationClosedError` when the conversation closed or changed its key since preparing.
   */
  publish(): Promise<void>;
};

export type ConversationLogOptions = {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  readonly roomId: string;
  /** The room's keys as they stand now; at epoch 0 the room's own. */
  readonly epoch: ScopeKey;
  /** Without it, the room's own chat. */
  readonly channel?: string | undefined;
  /** Messages of people whom it does not admit are left out. */
  readonly policy?: RoomPolicy | undefined;
  /** Without it, the log only reads. */
  readonly writer?: Writer | undefined;
  /** The room's end in whole seconds, when it has one: relays may forget its messages then. */
  readonly expiresAt?: number | undefined;
  readonly isBlocked?: ((participant: string) => boolean) | undefined;
};

/** This device, as it speaks for a participant. */
export type Writer = {
  readonly credential: NostrEvent;
  /** Stays the caller's: neither copied nor wiped here. */
  readonly deviceSk: Uint8Array;
  readonly proof?: RozudovProof | undefined;
  readonly name?: string | undefined;
  /** For `send`. */
  readonly renewCredential?: (() => Promise<NostrEvent>) | undefined;
};

const WINDOW_SECONDS = 30 * 24 * 60 * 60;
const WINDOW_MESSAGES = 500;
const OLDER_PAGE = 100;

export function createConversationLog(options: ConversationLogOptions): ConversationLog {
  const { transport, clock, roomId, policy, expiresAt } = options;
  const stream = deriveChannel(options.epoch, options.channel);
  const filter = { kinds: [KINDS.CHAT], '#d': [stream.id] };
  const since = nowSeconds(clock) - WINDOW_SECONDS;
  const life = new AbortController();
  const { signal } = life;
  const held = createHeldMessages(WINDOW_MESSAGES);
  const intake = createMessageIntake(held, since, open);
  const older = createOlderMessages({ transport, clock, filter, held, intake, since, signal });
  const listeners = new Set<(messages: readonly ChatMessage[]) => void>();

  let { writer } = options;
  let isSending = true;
  /** What this device prepared within the last minute. Some of it may still wait to be sent. */
  let prepared: readonly ChatMessage[] = [];
  let shown: readonly ChatMessage[] | null = null;
  let isTelling = false;
  let olderPage: Promise<number> | null = null;

  let endFirstAnswer = () => {};
  /** Before it, nobody knows where this log begins. */
  const firstAnswer = new Promise<void>((resolve) => {
    endFirstAnswer = resolve;
  });
  const unsubscribe = transport.subscribe(
    [{ ...filter, since, limit: WINDOW_MESSAGES }],
    (event) => {
      if (!signal.aborted && intake.take(event, 'public')) changed();
    },
    endFirstAnswer,
  );

  function open(event: NostrEvent): ChatMessage | null {
    // the transport has verified the event, or this device has just signed it
    const verify = () => true;
    const message = parseChatEvent(event, { roomId, stream, now: nowSeconds(clock), policy, verify });
    return message && !isHidden(message) ? message : null;
  }

  function isHidden({ participant, speaker }: ChatMessage): boolean {
    const { isBlocked } = options;
    if (!isBlocked) return false;
    try {
      return isBlocked(participant) || (speaker !== undefined && isBlocked(speaker));
    } catch {
      // a list that cannot be read must not let a blocked person through
      return true;
    }
  }

  const messages = () => {
    shown ??= held.list.filter((message) => !isHidden(message));
    return shown;
  };

  /** Events come in bursts, and each one would draw the whole conversation again. */
  function changed(): void {
    shown = null;
    if (isTelling) return;
    isTelling = true;
    queueMicrotask(() => {
      isTelling = false;
      // each in a task of its own, so that one that fails keeps nothing from the others
      for (const listener of listeners) queueMicrotask(() => listeners.has(listener) && listener(messages()));
    });
  }

  function checkPace(device: string, sentAt: number): void {
    prepared = prepared.filter((message) => message.sentAt >= sentAt - MINUTE_SECONDS);
    const recent = new Set([
      ...held.sentNear(device, sentAt),
      ...prepared.map((message) => messageKey(refOf(message))),
    ]);
    if (recent.size >= MAX_MESSAGES_A_MINUTE) {
      throw new Error(
        `You have sent ${MAX_MESSAGES_A_MINUTE} messages within a minute. Wait a moment, then send again.`,
      );
    }
  }

  function mustWrite(): Writer {
    if (!writer) throw new Error('this log only reads; it was opened without a credential');
    return writer;
  }

  function prepare(text: string, messageOptions: MessageOptions = {}): PreparedMessage {
    if (signal.aborted) throw new Error('this conversation has closed');
    const { credential, deviceSk, proof, name } = mustWrite();
    if (!isSending) throw new ConversationClosedError();
    const sentAtMs = clock.nowMs();
    const sentAt = Math.floor(sentAtMs / 1000);
    const pass = verifyDeviceCredential(credential, { roomId, now: sentAt });
    if (!pass.ok) throw new CredentialExpiredError();

    const { participant, device } = pass;
    const message = composeMessage(text, messageOptions, {
      id: toHex(randomBytes(16)),
      participant,
      device,
      credential,
      proof,
      name: sanitiseDisplayName(name) ?? undefined,
      sentAt,
      sentAtMs,
    });
    checkPace(device, sentAt);
    const event = sealChatMessage(message, { stream, deviceSk, expiresAt });
    prepared = [...prepared, message];
    return { message, event, publish: () => publish(event) };
  }

  async function prepareWithPass(text: string, messageOptions?: MessageOptions): Promise<PreparedMessage> {
    try {
      return prepare(text, messageOptions);
    } catch (error) {
      const renewCredential = writer?.renewCredential;
      if (!(error instanceof CredentialExpiredError) || !renewCredential) throw error;
      setCredential(await renewCredential());
      return prepare(text, messageOptions);
    }
  }

  async function publish(event: NostrEvent): Promise<void> {
    if (signal.aborted || !isSending) throw new ConversationClosedError();
    await transport.publish(event);
    if (!signal.aborted && intake.take(event)) changed();
  }

  async function loadOlder(limit: number): Promise<number> {
    await firstAnswer;
    if (signal.aborted) return 0;
    const count = await older.load(limit);
    if (count > 0) changed();
    return count;
  }

  function setCredential(credential: NostrEvent): void {
    const current = mustWrite();
    if (!hexEquals(credential.pubkey, current.credential.pubkey)) {
      throw new Error('renewed credential names a different participant');
    }
    writer = { ...current, credential };
  }

  return {
    stream: stream.id,
    get closed() {
      return signal.aborted;
    },
    readOnly: !writer,
    firstAnswer,
    get hasOlder() {
      return !signal.aborted && older.hasMore;
    },
    messages,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    refreshPolicy: changed,
    loadOlder(limit = OLDER_PAGE) {
      olderPage ??= loadOlder(limit).finally(() => {
        olderPage = null;
      });
      return olderPage;
    },
    prepare,
    async send(text, messageOptions) {
      const message = await prepareWithPass(text, messageOptions);
      await message.publish();
    },
    setCredential,
    setDisplayName(name) {
      writer = { ...mustWrite(), name };
    },
    stopSending() {
      isSending = false;
    },
    close() {
      if (signal.aborted) return;
      life.abort();
      unsubscribe();
      endFirstAnswer();
      listeners.clear();
      wipe(stream.key);
    },
  };
}
