import type { Clock } from '../flow/clock.ts';
import type { Line } from '../nostr/bundled-subscriptions.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import type { Expiry } from '../room/events/expiration.ts';
import type { ArchivePort } from './archive-port.ts';
import type { ChatStreams } from './chat-streams.ts';
import type { HeldMessages } from './held-messages.ts';

/** What every part of a conversation's log may know of it. */
export type ConversationContext = {
  readonly transport: Line;
  readonly archive: ArchivePort;
  readonly clock: Clock;
  readonly roomId: string;
  /** Without it, the room's own chat. */
  readonly channel: string | undefined;
  readonly policy: RoomPolicy | undefined;
  /** The room's end in whole seconds, when it has one. */
  readonly expiresAt: Expiry | undefined;
  /** Whose log it is. */
  readonly reader: string | undefined;
  /** Where the log begins. Whole seconds. */
  readonly since: number;
  readonly streams: ChatStreams;
  readonly held: HeldMessages;
  /** Aborts when the log closes. */
  readonly signal: AbortSignal;
};
