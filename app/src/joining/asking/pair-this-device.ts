import { wipe } from '../../../../lib/crypto/bytes.ts';
import type { Attempt } from '../../../../lib/flow/attempt.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { requestDevicePairing } from '../../../../lib/room/pairing/pairing-asker.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { keepPairedCredential, roomDeviceKey } from '../../records/device-records.ts';
import type { PersonStore } from '../../records/stores.ts';
import { UselessLinkError } from '../link/load-link.ts';
import type { Pairing } from '../link/pairing-link.ts';

export type PairDeviceNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  /** The account that acts here, or null. */
  acting(): string | null;
  openPool(relays: readonly string[]): Transport;
  /** Tells the person what they are waiting for. */
  say(progress: string): void;
};

export type PairThisDevice = (attempt: Attempt, access: RoomAccess, pairing: Pairing) => Promise<void>;

const NO_ANSWER =
  'Your other device did not answer. Keep the room and its pairing link open there, and approve this device when it asks.';

const SOMEBODY_ELSES =
  'This link would make you somebody else in the room: it comes from another account. Ask for the room’s own link.';

/** Asks the person's other device to let this one speak for them in a room. */
export function createPairThisDevice({ store, clock, acting, openPool, say }: PairDeviceNeeds): PairThisDevice {
  return async ({ step, signal }, { roomId, secret, relays, endsAt }, { code, person }) => {
    say('Asking your other device to add this one…');
    const transport = openPool(relays);
    const deviceSk = roomDeviceKey(store, roomId, nowSeconds(clock));
    const { roomKey } = deriveRoom(secret);
    const terms = { roomId, roomKey, endsAt: endsAt ?? undefined, transport, clock, code, person, deviceSk, signal };
    try {
      const credential = await step(requestDevicePairing(terms));
      // anybody can send such a link, and would have this person speak in their name
      if ((acting() ?? credential.pubkey) !== credential.pubkey) throw new UselessLinkError(SOMEBODY_ELSES);
      keepPairedCredential(store, roomId, credential);
    } catch (error) {
      const isTooLate = error instanceof Error && error.message === 'pairing timed out';
      throw isTooLate ? new Error(NO_ANSWER, { cause: error }) : error;
    } finally {
      transport.close();
      wipe(deviceSk);
      wipe(roomKey);
    }
  };
}
