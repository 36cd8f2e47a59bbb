import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { offlineTransport } from '../../../../lib/nostr/offline-transport.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { followRoom } from '../../../../lib/session/follow-room.ts';
import type { KeptEpoch } from '../../../../lib/session/session-options.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { readMessageKeys } from '../../records/message-keys.ts';
import type { PersonStore } from '../../records/stores.ts';

export type KeptChatNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly archives: Pick<RoomArchives, 'of'>;
};

export type KeptRoom = {
  readonly secret: Uint8Array;
  readonly policy: RoomPolicy | null;
  /** Where the room's keys stood on the last visit. */
  readonly epoch: KeptEpoch | null;
  readonly participant: string;
};

/** What this device has kept of a room's own conversation. It asks no relay, and ends with the room. */
export function openKeptChat(
  { store, clock, archives }: KeptChatNeeds,
  room: RoomContext,
  { secret, policy, epoch, participant }: KeptRoom,
): ConversationLog {
  const { roomId } = deriveRoom(secret);
  const followed = followRoom(
    { roomId, clock, signal: room.signal },
    {
      room: {
        secret,
        policy: policy ?? undefined,
        epoch: epoch ? { ...epoch, left: readMessageKeys(store, roomId) } : undefined,
      },
      participant,
      device: null,
      transport: offlineTransport,
      archive: archives.of(roomId, store),
      presence: { onChange() {} },
      on: {},
      onMoved() {},
      onStanding() {},
    },
  );
  room.onClose(followed.close);
  return followed.openLogs({ transport: offlineTransport }).open(undefined, { since: 0 });
}
