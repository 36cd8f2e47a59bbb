import { createChatStreams } from '../chat/chat-streams.ts';
import type { ConversationLogOptions } from '../chat/conversation-log.ts';
import type { Writer } from '../chat/conversation-writer.ts';
import { parseChatEvent, sealChatMessage } from '../chat/envelope.ts';
import { ConversationClosedError, CredentialExpiredError } from '../chat/errors.ts';
import type { ChatMessage } from '../chat/message.ts';
import { randomBytes, toHex } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { Line } from '../nostr/bundled-subscriptions.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import { credentialExpiry } from '../room/credentials/device-credential.ts';
import type { PastScope, PresentScope } from '../room/epochs/past-epochs.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import type { EpochStanding } from './epoch-state.ts';

/**
 * A channel of the room that is not a conversation, such as its board or its tasks. Its reader stores the messages, and decides
 * which are valid. Open rooms and watched ones offer the same interface.
 */
export type RoomChannel = {
  readonly roomId: string;
  readonly clock: Clock;
  readonly transport: Pick<Line, 'subscribe' | 'connected' | 'onConnection'>;
  /** Until this is `current`, removed people may write as if they still belonged to the room. */
  readonly standing: EpochStanding;
  /** The `d` tag under the room's present key. */
  readonly stream: string;
  /** The filter for all messages under any key that the room had. */
  all(): Filter;
  /**
   * Also reads events that are dated up to a day ahead. Null for an event that does not open, or whose sender the room does not
   * admit.
   */
  read(event: NostrEvent): ChannelMessage | null;
  /** Whether the person belongs to the room, as far as its keeper has said. */
  isMember(participant: string): boolean;
  /** Removed people still have the earlier keys, and can date their messages back. */
  isRemoved(participant: string): boolean;
  /** The listener is called when the key, the standing or the members have changed. */
  onChange(listener: () => void): () => void;
  /** Null in a room that is only watched. */
  readonly voice: ChannelVoice | null;
  /** Aborts when the room closes. */
  readonly signal: AbortSignal;
};

export type ChannelMessage = ChatMessage & {
  /** The message came under the room's present key. */
  readonly isCurrent: boolean;
  /** The event as its sender sealed it. */
  readonly sealed: NostrEvent;
};

export type ChannelVoice = {
  /** Seals under the present key. Throws `CredentialExpiredError` when the device's credential has expired. */
  seal(content: ChannelContent): NostrEvent;
  /** Rejects when the credential cannot be renewed now. */
  renewPass(): Promise<void>;
  /**
   * Waits until the key is known to be in use. Rejects with `ConversationClosedError` when the room has another one: then the
   * same content can be sealed again.
   */
  publish(event: NostrEvent): Promise<unknown>;
  /** Gives relays another member's message again, also one under an earlier key. */
  republish(sealed: NostrEvent): Promise<unknown>;
};

/** The contents of a message, without its sender and time. */
export type ChannelContent = Pick<ChatMessage, 'text'> & Partial<Pick<ChatMessage, 'assignment' | 'board'>>;

/** Seals the content, after renewing the credential if necessary. */
export async function sealInTime({ seal, renewPass }: ChannelVoice, content: ChannelContent): Promise<NostrEvent> {
  try {
    return seal(content);
  } catch (error) {
    if (!(error instanceof CredentialExpiredError)) throw error;
    await renewPass();
    return seal(content);
  }
}

export type RoomChannelNeeds = Pick<
  ConversationLogOptions,
  'transport' | 'clock' | 'roomId' | 'policy' | 'expiresAt' | 'canSend'
> & {
  readonly isMember: (participant: string) => boolean;
  readonly isRemoved: (participant: string) => boolean;
  standing(): EpochStanding;
  /** Has the device's newest credential. */
  writer(): Writer | undefined;
};

/** A channel with the functions by which the room's logs update it. */
export type HeldChannel = RoomChannel & {
  rekey(epoch: PresentScope, past: readonly PastScope[]): void;
  changed(): void;
  close(): void;
};

export function createRoomChannel(name: string, needs: RoomChannelNeeds): HeldChannel {
  const { transport, clock, roomId, policy, expiresAt, canSend = () => true, isMember, isRemoved } = needs;
  const life = new AbortController();
  const streams = createChatStreams(clock, name);
  const listeners = createListeners('room channel');

  function mustWrite(): Writer {
    const writer = needs.writer();
    if (!writer || life.signal.aborted || !canSend()) throw new ConversationClosedError();
    return writer;
  }

  function seal(content: ChannelContent): NostrEvent {
    const { credential, deviceSk, proof, name: speaker, owner } = mustWrite();
    const sentAtMs = clock.nowMs();
    if (credentialExpiry(credential) <= nowSeconds(clock)) throw new CredentialExpiredError();
    const message: ChatMessage = {
      ...content,
      id: toHex(randomBytes(16)),
      participant: credential.pubkey,
      device: publicKeyOf(deviceSk),
      credential,
      proof,
      name: sanitiseDisplayName(speaker) ?? undefined,
      owner,
      sentAt: Math.floor(sentAtMs / 1000),
      sentAtMs,
    };
    const event = sealChatMessage(message, { stream: streams.current, channel: name, deviceSk, expiresAt });
    transport.checkSize?.(event);
    return event;
  }

  return {
    roomId,
    clock,
    transport,
    get standing() {
      return needs.standing();
    },
    get stream() {
      return streams.current.id;
    },
    all: streams.all,
    read(event) {
      const stream = streams.of(event);
      const message =
        stream &&
        parseChatEvent(event, {
          roomId,
          stream,
          channel: name,
          policy,
          now: nowSeconds(clock),
          // the channel's reader holds back what is early
          secondsAhead: Number.POSITIVE_INFINITY,
          // the transport has verified the event
          verify: () => true,
        });
      return message && { ...message, isCurrent: stream === streams.current, sealed: event };
    },
    isMember,
    isRemoved,
    onChange: listeners.add,
    voice: needs.writer()
      ? {
          seal,
          async renewPass() {
            const { renewCredential } = mustWrite();
            if (!renewCredential) throw new CredentialExpiredError();
            await renewCredential();
          },
          async publish(event) {
            mustWrite();
            if (streams.of(event) !== streams.current) throw new ConversationClosedError();
            return transport.publish(event);
          },
          async republish(sealed) {
            mustWrite();
            return transport.publish(sealed);
          },
        }
      : null,
    signal: life.signal,
    rekey(epoch, past) {
      streams.move(epoch, past);
      listeners.tell();
    },
    changed: () => listeners.tell(),
    close() {
      life.abort();
      listeners.clear();
      streams.wipe();
    },
  };
}
