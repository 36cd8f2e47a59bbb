import { sharedSecret } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { AgreeOnKey } from '../../../lib/mls/rooms/invitations.ts';
import { MlsRoomError, mustHold } from '../../../lib/mls/rooms/room-error.ts';
import type { RendezvousReceipt, RendezvousVault } from '../../../lib/storage/rendezvous-vault.ts';
import type { Operation } from './link/foreground.ts';

/** The key to which a signer seals the one that it hands out for private groups. */
export type RendezvousDevice = {
  readonly device: string;
  /** False once somebody else acts here, or by another signer. */
  current(): boolean;
};

/** The key by which this device agrees on keys with others, while it stays the present one. */
export type CurrentChild = {
  readonly receipt: RendezvousReceipt;
  current(): boolean;
  readonly agree: AgreeOnKey;
};

interface RoomCreationForeground {
  /** No window can put another key in its place meanwhile. Fails with "stale-rendezvous" where there is none for this person. */
  withCurrent<T>(operation: Operation, work: (child: CurrentChild) => Promise<T>): Promise<T>;
}

type RoomCreationNeeds = {
  readonly vault: Pick<RendezvousVault, 'withCurrentChild'>;
  readonly persona: string;
  /** Null for a signer that hands out no such keys. */
  readonly findDevice: (operation: Operation) => Promise<RendezvousDevice | null>;
  readonly now: () => Seconds;
};

/** Nobody signs or agrees on anything that is to be kept for longer. */
const LONGEST_SECONDS = 600;

export const createRoomCreationForeground = (needs: RoomCreationNeeds): RoomCreationForeground => ({
  async withCurrent(operation, work) {
    const { vault, persona, findDevice, now } = needs;
    const device = await findDevice(operation);
    if (!device) throw new MlsRoomError('stale-rendezvous');

    return vault.withCurrentChild(persona, device.device, async (child, isInside, isUnchanged) => {
      const current = () => isInside() && isUnchanged() && operation.current() && device.current();
      if (!child || !current()) throw new MlsRoomError('stale-rendezvous');
      const { receipt, secretKey } = child;
      return work({
        receipt,
        current,
        async agree({ peer, expiresAt }) {
          mustHold(current(), 'stale-rendezvous');
          const isInTime = expiresAt >= now() && expiresAt <= now() + LONGEST_SECONDS;
          mustHold(isInTime && peer !== receipt.rendezvousPubkey, 'malformed');
          try {
            return sharedSecret(secretKey, peer);
          } catch {
            throw new MlsRoomError('malformed');
          }
        },
      });
    });
  },
});
