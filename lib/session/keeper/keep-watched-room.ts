import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { createListeners } from '../../flow/listeners.ts';
import type { Line } from '../../nostr/bundled-subscriptions.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { epochRequests } from '../../room/epochs/epoch-host.ts';
import { deriveRoom } from '../../room/room-keys.ts';
import type { CredentialDirectory } from '../credential-directory.ts';
import type { FollowedRoom } from '../follow-room.ts';
import type { KnownRoom } from '../session-options.ts';
import type { Desk } from './desk.ts';
import { keepRoom, type RoomKeeper } from './keep-room.ts';

/** The keys with which a device keeps a room that is not open there. */
export type WatchingKeeper = {
  /** The secret half of the room's authority. The caller wipes it. */
  readonly authoritySk: Uint8Array;
  readonly desk: Desk;
};

export type KeepingNeeds = {
  readonly keeper: WatchingKeeper;
  readonly room: KnownRoom;
  readonly device: { readonly deviceSk: Uint8Array; readonly credential: NostrEvent | null };
  readonly participant: string;
  readonly line: Line;
  readonly directory: CredentialDirectory;
  readonly clock: Clock;
  readonly random: () => number;
  readonly signal: AbortSignal;
};

/** An open room on another device answers sooner. */
const REPLY_DELAY_MS = [2000, 4000] as const;
/** An asking device repeats its request every other second. */
const LOOK_AGAIN_MS = 10_000;

/** Gives the room's key to members who were away, also while its keeper looks at another room. No one else notices the keeper. */
export function keepWatchedRoom({ sync, known, devices }: FollowedRoom, needs: KeepingNeeds): RoomKeeper | null {
  const { keeper, room, device, line, clock, random, signal } = needs;
  // such a room must not show relays any activity
  if (!sync || room.policy?.quiet) return null;
  const { authoritySk, desk } = keeper;
  const { roomId, roomKey } = deriveRoom(room.secret);
  const hasEnded = () => room.endsAt !== undefined && nowSeconds(clock) >= room.endsAt;
  const live = () => !signal.aborted && !hasEnded();
  // requested together with all else at the beginning, because a later request would bring everything again
  const requests = createListeners<[NostrEvent]>('room watch');
  let lookedAt = Number.NEGATIVE_INFINITY;
  let isUpToDate: Promise<boolean> = Promise.resolve(false);
  const stopAsking = line.subscribe([epochRequests(roomId, publicKeyOf(authoritySk))], (event) => {
    // a rekey may have been lost on its way here, and the asking person may be the one whom it removed
    if (clock.steadyMs() - lookedAt >= LOOK_AGAIN_MS) {
      lookedAt = clock.steadyMs();
      isUpToDate = sync.askAgain();
    }
    void isUpToDate.then((isSure) => isSure && requests.tell(event));
  });
  const kept = keepRoom(
    { roomId, device: publicKeyOf(device.deviceSk), clock, random, signal, live },
    {
      room,
      authoritySk,
      roomKey,
      participant: needs.participant,
      transport: { publish: line.publish, subscribe: (_, onEvent) => requests.add(onEvent) },
      known,
      sync,
      devices,
      directory: needs.directory,
      credential: () => device.credential,
      replyDelayMs: REPLY_DELAY_MS,
      desk,
    },
  );
  return {
    ...kept,
    close() {
      stopAsking();
      kept.close();
    },
  };
}
