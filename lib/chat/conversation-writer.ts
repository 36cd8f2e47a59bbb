import { randomBytes, toHex } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { hexEquals } from '../room/hex.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import { composeMessage, type MessageOptions } from './compose-message.ts';
import type { ConversationContext } from './conversation-context.ts';
import { sealChatMessage } from './envelope.ts';
import { ConversationClosedError, CredentialExpiredError } from './errors.ts';
import { isTooMuch, MAX_MESSAGES_A_MINUTE, MINUTE_SECONDS } from './held-messages.ts';
import { type ChatMessage, messageKey, refOf, sentMs } from './message.ts';
import { indexMessages } from './message-index.ts';
import { correctionsOf } from './message-links.ts';

/** How this device speaks in a conversation. */
export type ConversationWriter = {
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
  /** Null in a log that only reads. */
  readonly writer: Writer | null;
  /** Whether this device sent it. */
  isOwn(message: ChatMessage): boolean;
  /** Sends a message of this device as it was, under the present key. */
  repeat(message: ChatMessage): Promise<void>;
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

/** This device, as it speaks for a participant. */
export type Writer = {
  readonly credential: NostrEvent;
  /** Stays the caller's: neither copied nor wiped here. */
  readonly deviceSk: Uint8Array;
  readonly proof?: RozudovProof | undefined;
  readonly name?: string | undefined;
  /** Of an agent: for whom it speaks. */
  readonly owner?: ChatMessage['owner'];
  /** Takes what a message is made of as it is at that moment. */
  readonly copyOptions?: ((options: MessageOptions) => MessageOptions) | undefined;
  /** For `send`. */
  readonly renewCredential?: (() => Promise<NostrEvent>) | undefined;
};

export type ConversationWriterNeeds = {
  /** Without it, the log only reads. */
  readonly writer: Writer | undefined;
  messages(): readonly ChatMessage[];
  /** Those that wait for their time. */
  early(): readonly ChatMessage[];
  canSend(): boolean;
  /** A relay has it. */
  onSent(event: NostrEvent): void;
};

export function createConversationWriter(
  context: ConversationContext,
  needs: ConversationWriterNeeds,
): ConversationWriter {
  const { transport, clock, roomId, channel, expiresAt, streams, held, signal } = context;
  const { canSend } = needs;
  let writer = needs.writer ?? null;
  /** What this device prepared within the last minute. Some of it may still wait to be sent. */
  let prepared: readonly ChatMessage[] = [];

  function mustWrite(): Writer {
    if (!writer) throw new Error('this log only reads; it was opened without a credential');
    return writer;
  }

  /**
   * A correction or a retraction comes after the message and what corrected it before, also when that was sent from a device
   * whose clock is ahead of this one.
   */
  function dateOf(participant: string, { replaces, retracts }: MessageOptions): number {
    const messageId = replaces ?? retracts;
    if (messageId === undefined) return clock.nowMs();
    const key = messageKey({ participant, messageId });
    const index = indexMessages(needs.messages());
    const others = [...prepared, ...needs.early()].filter(
      (message) => message.replaces === messageId && message.participant === participant,
    );
    const earlier = [index.byKey.get(key), ...correctionsOf(index, key), ...others].filter(
      (each) => each !== undefined,
    );
    return Math.max(clock.nowMs(), ...earlier.map((message) => sentMs(message) + 1));
  }

  function checkPace(device: string, sentAt: number): void {
    prepared = prepared.filter((message) => message.sentAt >= nowSeconds(clock) - MINUTE_SECONDS);
    const said = [...held.sentNear(device, sentAt), ...prepared];
    const once = new Map(said.map((message) => [messageKey(refOf(message)), message]));
    if (isTooMuch([...once.values()], sentAt)) {
      throw new Error(
        `You have sent ${MAX_MESSAGES_A_MINUTE} messages within a minute. Wait a moment, then send again.`,
      );
    }
  }

  const seal = (message: ChatMessage, { deviceSk }: Writer) =>
    sealChatMessage(message, { stream: streams.current, channel, deviceSk, expiresAt });

  function prepare(text: string, given: MessageOptions = {}): PreparedMessage {
    if (signal.aborted) throw new Error('this conversation has closed');
    const speaker = mustWrite();
    const options = speaker.copyOptions?.(given) ?? given;
    if (!canSend()) throw new ConversationClosedError();
    const { credential, proof, name, owner } = speaker;
    const sentAtMs = dateOf(credential.pubkey, options);
    const sentAt = Math.floor(sentAtMs / 1000);
    const pass = verifyDeviceCredential(credential, { roomId, now: sentAt });
    if (!pass.ok) throw new CredentialExpiredError();

    const { participant, device } = pass;
    const message = composeMessage(text, options, {
      id: toHex(randomBytes(16)),
      participant,
      device,
      credential,
      proof,
      name: sanitiseDisplayName(name) ?? undefined,
      owner,
      sentAt,
      sentAtMs,
    });
    checkPace(device, sentAt);
    const event = seal(message, speaker);
    transport.checkSize?.(event);
    prepared = [...prepared, message];
    return { message, event, publish: () => publish(event) };
  }

  async function prepareWithPass(text: string, options?: MessageOptions): Promise<PreparedMessage> {
    try {
      return prepare(text, options);
    } catch (error) {
      const renewCredential = writer?.renewCredential;
      if (!(error instanceof CredentialExpiredError) || !renewCredential) throw error;
      setCredential(await renewCredential());
      return prepare(text, options);
    }
  }

  async function publish(event: NostrEvent): Promise<void> {
    if (signal.aborted || !canSend() || streams.of(event) !== streams.current) throw new ConversationClosedError();
    await transport.publish(event);
    if (!signal.aborted) needs.onSent(event);
  }

  function setCredential(credential: NostrEvent): void {
    const current = mustWrite();
    if (!hexEquals(credential.pubkey, current.credential.pubkey)) {
      throw new Error('renewed credential names a different participant');
    }
    writer = { ...current, credential };
  }

  return {
    get writer() {
      return writer;
    },
    prepare,
    async send(text, options) {
      const message = await prepareWithPass(text, options);
      await message.publish();
    },
    setCredential,
    setDisplayName(name) {
      writer = { ...mustWrite(), name };
    },
    isOwn: ({ participant, device }) =>
      writer !== null && hexEquals(participant, writer.credential.pubkey) && device === publicKeyOf(writer.deviceSk),
    repeat: async (message) => publish(seal(message, mustWrite())),
  };
}
