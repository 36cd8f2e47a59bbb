import type { Clock, Seconds } from '../flow/clock.ts';
import type { Line } from '../nostr/bundled-subscriptions.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import type { Expiry } from '../room/events/expiration.ts';
import type { ArchivePort } from './archive-port.ts';
import type { ChatStreams } from './chat-streams.ts';
import type { HeldMessages } from './held-messages.ts';

/** What all parts of a conversation's log share. */
export type ConversationContext = {
  readonly transport: Line;
  readonly archive: ArchivePort;
  readonly clock: Clock;
  readonly roomId: string;
  /** Undefined for the room's own chat. */
  readonly channel: string | undefined;
  readonly policy: RoomPolicy | undefined;
  /** The room's end, when it has one. */
  readonly expiresAt: Expiry | undefined;
  /** The person whose log it is. */
  readonly reader: string | undefined;
  /** The time at which the log begins. */
  readonly since: Seconds;
  readonly streams: ChatStreams;
  readonly held: HeldMessages;
  /** Aborts when the log closes. */
  readonly signal: AbortSignal;
};
