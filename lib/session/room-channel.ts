import { createChatStreams } from '../chat/chat-streams.ts';
import type { ConversationLogOptions } from '../chat/conversation-log.ts';
import type { Writer } from '../chat/conversation-writer.ts';
import { LONGEST_WAIT_SECONDS } from '../chat/early-events.ts';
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
 * A channel of the room that is no conversation, such as its board or its tasks. Whoever reads it keeps what it says, and decides
 * what counts. An open room and one that is only watched offer the same.
 */
export type RoomChannel = {
  readonly roomId: string;
  readonly clock: Clock;
  readonly transport: Pick<Line, 'subscribe' | 'connected' | 'onConnection'>;
  /** Before it is `current`, somebody who was removed may write as if they still belonged here. */
  readonly standing: EpochStanding;
  /** The `d` tag under the room's present key. */
  readonly stream: string;
  /** Asks for all that was said under any key that the room had. */
  all(): Filter;
  /** Also of what is dated up to a day ahead. Null for what does not open, or comes from nobody whom the room admits. */
  read(event: NostrEvent): ChannelMessage | null;
  /** They belong to the room, as far as its keeper has said so. */
  isMember(participant: string): boolean;
  /** They still have the keys from before, and can date back what they write. */
  isRemoved(participant: string): boolean;
  /** Told when the key, the standing or who belongs here has changed. */
  onChange(listener: () => void): () => void;
  /** Null in a room that is only watched. */
  readonly voice: ChannelVoice | null;
  /** Aborts with the room. */
  readonly signal: AbortSignal;
};

export type ChannelMessage = ChatMessage & {
  /** It came under the key that the room has now. */
  readonly isCurrent: boolean;
};

export type ChannelVoice = {
  /** Under the present key. Throws `CredentialExpiredError` when the device's pass has run out. */
  seal(content: ChannelContent): NostrEvent;
  /** Rejects when the pass cannot be renewed now. */
  renewPass(): Promise<void>;
  /**
   * Waits until it is known that the key still holds. Rejects with `ConversationClosedError` when the room has another one: the same
   * content can be sealed anew.
   */
  publish(event: NostrEvent): Promise<unknown>;
};

/** What is said, without who says it and when. */
export type ChannelContent = Pick<ChatMessage, 'text'> & Partial<Pick<ChatMessage, 'assignment' | 'board'>>;

/** With a new pass if need be. */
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
  /** With the device's newest pass. */
  writer(): Writer | undefined;
};

/** With what the room's logs tell it. */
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
          secondsAhead: LONGEST_WAIT_SECONDS,
          // the transport has verified the event
          verify: () => true,
        });
      return message && { ...message, isCurrent: stream === streams.current };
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
