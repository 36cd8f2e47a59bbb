import { randomBytes, toHex } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { hexEquals } from '../room/hex.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import type { ChatStream } from './chat-streams.ts';
import { composeMessage, type MessageOptions } from './compose-message.ts';
import type { ConversationContext } from './conversation-context.ts';
import { sealChatMessage } from './envelope.ts';
import { ConversationClosedError, CredentialExpiredError } from './errors.ts';
import { isTooMuch, MAX_MESSAGES_A_MINUTE, MINUTE_SECONDS } from './held-messages.ts';
import { type ChatMessage, messageKey, refOf, sentMs } from './message.ts';
import { indexMessages } from './message-index.ts';
import { correctionsOf } from './message-links.ts';

/** Sends messages of this device to a conversation. */
export type ConversationWriter = {
  /**
   * Seals a message without sending it, also while this device lacks the room's present key. Throws `CredentialExpiredError` when the
   * device's credential has expired, and otherwise an `Error` with the sentence to show.
   */
  prepare(text: string, options?: MessageOptions): PreparedMessage;
  /** Prepares and publishes a message. Renews the device's credential once when it had expired. */
  send(text: string, options?: MessageOptions): Promise<void>;
  /** Sets the device's renewed credential. */
  setCredential(credential: NostrEvent): void;
  setDisplayName(name: string): void;
  /** Counts a message that this device prepared on an earlier visit, and that still waits to be sent. */
  countWaiting(message: ChatMessage): void;
  /** Null in a log that only reads. */
  readonly writer: Writer | null;
  /** Whether this device sent the message. */
  isOwn(message: ChatMessage): boolean;
  /** Sends a message of this device as it is, under the present key or in the given stream. */
  say(message: ChatMessage, stream?: ChatStream): Promise<void>;
};

export type PreparedMessage = {
  readonly message: ChatMessage;
  readonly event: NostrEvent;
  /**
   * Settles with the transport's publication. On success the message stands in the log at once. It may be called again after a
   * failure. Rejects with `ConversationClosedError` when the conversation has closed or changed its key since the message was
   * prepared.
   */
  publish(): Promise<void>;
};

/** This device, which writes for a participant. */
export type Writer = {
  readonly credential: NostrEvent;
  /** The caller owns this key: it is neither copied nor wiped here. */
  readonly deviceSk: Uint8Array;
  readonly proof?: RozudovProof | undefined;
  readonly name?: string | undefined;
  /** For an agent: the person for whom it speaks. */
  readonly owner?: ChatMessage['owner'];
  /** Copies the options of a message, as they are at that moment. */
  readonly copyOptions?: ((options: MessageOptions) => MessageOptions) | undefined;
  /** Used by `send`. */
  readonly renewCredential?: (() => Promise<NostrEvent>) | undefined;
};

export type ConversationWriterNeeds = {
  /** Without a writer, the log only reads. */
  readonly writer: Writer | undefined;
  messages(): readonly ChatMessage[];
  /** Messages whose time has not come yet. */
  early(): readonly ChatMessage[];
  canSend(): boolean;
  /** Resolves when the log has the messages that this device sent on its last visit. */
  recalled(): Promise<void>;
  /** Called when a relay has the event. */
  onSent(event: NostrEvent): void;
};

export function createConversationWriter(
  context: ConversationContext,
  needs: ConversationWriterNeeds,
): ConversationWriter {
  const { transport, clock, roomId, channel, expiresAt, streams, held, signal } = context;
  const { canSend } = needs;
  let writer = needs.writer ?? null;
  /** The messages that this device prepared within the last minute. Some may still wait to be sent. */
  let prepared: readonly ChatMessage[] = [];

  function mustWrite(): Writer {
    if (!writer) throw new Error('this log only reads; it was opened without a credential');
    return writer;
  }

  /**
   * A correction or retraction is dated after its message and all earlier corrections, also when one of these came from a
   * device whose clock is ahead.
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

  function checkPace(device: string, sentAt: Seconds): void {
    prepared = prepared.filter((message) => message.sentAt >= nowSeconds(clock) - MINUTE_SECONDS);
    const said = [...held.sentNear(device, sentAt), ...prepared];
    const once = new Map(said.map((message) => [messageKey(refOf(message)), message]));
    if (isTooMuch([...once.values()], sentAt)) {
      throw new Error(
        `You have sent ${MAX_MESSAGES_A_MINUTE} messages within a minute. Wait a moment, then send again.`,
      );
    }
  }

  const seal = (message: ChatMessage, { deviceSk }: Writer, stream = streams.current) =>
    sealChatMessage(message, { stream, channel, deviceSk, expiresAt });

  function prepare(text: string, given: MessageOptions = {}): PreparedMessage {
    if (signal.aborted) throw new Error('this conversation has closed');
    const speaker = mustWrite();
    const options = speaker.copyOptions?.(given) ?? given;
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
    if (streams.of(event) !== streams.current) throw new ConversationClosedError();
    await deliver(event);
  }

  async function deliver(event: NostrEvent): Promise<void> {
    if (signal.aborted || !canSend()) throw new ConversationClosedError();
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
      await needs.recalled();
      const message = await prepareWithPass(text, options);
      await message.publish();
    },
    setCredential,
    setDisplayName(name) {
      writer = { ...mustWrite(), name };
    },
    countWaiting(message) {
      prepared = [...prepared, message];
    },
    isOwn: ({ participant, device }) =>
      writer !== null && hexEquals(participant, writer.credential.pubkey) && device === publicKeyOf(writer.deviceSk),
    say: async (message, stream) => deliver(seal(message, mustWrite(), stream)),
  };
}
