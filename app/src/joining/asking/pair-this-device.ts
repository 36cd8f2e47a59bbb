import { wipe } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import type { Attempt, Owner } from '../../../../lib/flow/attempt.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { requestDevicePairing } from '../../../../lib/room/pairing/pairing-asker.ts';
import { pairingDigits } from '../../../../lib/room/pairing/pairing-wire.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { DialogQueue } from '../../../../lib/ui/dialog-queue.ts';
import type { RoomAccess, RoomContext } from '../../open/room-context.ts';
import {
  isPairedDevice,
  keepPairedCredential,
  noteDeviceAccount,
  roomDeviceKey,
} from '../../records/device-records.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { deviceKeyOf } from '../enter/change-device-key.ts';
import type { Pairing } from '../link/pairing-link.ts';
import { UselessLinkError } from '../link/useless-link.ts';

export type PairDeviceNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  /** The account that acts here, or null. */
  acting(): string | null;
  readonly dialogs: Pick<DialogQueue, 'confirmInRoom'>;
  openPool(relays: readonly string[]): Transport;
};

/** Gives false for a person who did not make the link: they may go into the room as themselves. */
export type PairThisDevice = (
  attempt: Attempt,
  room: RoomContext,
  access: RoomAccess,
  pairing: Pairing,
) => Promise<boolean>;

const NO_ANSWER =
  'Your other device did not answer. Keep the room and its pairing link open there, and approve this device when it asks.';

const SOMEBODY_ELSES =
  'This link would make you somebody else in the room: it comes from another account. Ask for the room’s own link.';

const IS_IT_YOURS = {
  title: 'Did you make this link yourself?',
  message: 'This device will speak as whoever made the link, and they can change what you write.',
  confirmLabel: 'Yes, it is mine',
  cancelLabel: 'No',
};
const KNOWN_OTHERWISE = 'Until now you have been somebody else in this room.';

/** Asks the person's other device to let this one speak for them in a room. */
export function createPairThisDevice(needs: PairDeviceNeeds): PairThisDevice {
  const { store, clock, acting, dialogs, openPool } = needs;
  /** After the other device did not answer, the person need not confirm again. */
  const confirmed = new WeakSet<Pairing>();

  function isTheirs(room: Owner, roomId: string, pairing: Pairing): Promise<boolean> | true {
    const joinedAs = loadSavedRoom(store, roomId)?.joinedAs;
    const { person } = pairing;
    // for a person who is signed in, the answer itself tells
    if (acting() !== null || confirmed.has(pairing) || (person !== null && joinedAs === person)) return true;
    const isKnown = joinedAs !== undefined && (person !== null || !isPairedDevice(store, roomId));
    const message = isKnown ? `${IS_IT_YOURS.message} ${KNOWN_OTHERWISE}` : IS_IT_YOURS.message;
    return dialogs.confirmInRoom(room, { ...IS_IT_YOURS, message });
  }

  return async ({ step, signal }, room, { roomId, secret, relays, endsAt }, pairing) => {
    if (!(await step(async () => isTheirs(room, roomId, pairing)))) return false;
    confirmed.add(pairing);
    const { code, person } = pairing;
    const transport = openPool(relays);
    const now = nowSeconds(clock);
    const speaker = acting() ?? person;
    // links of earlier versions do not name their person
    const deviceSk = speaker ? deviceKeyOf(store, roomId, speaker, now) : roomDeviceKey(store, roomId, now);
    room.show({ at: 'opening', pairingDigits: pairingDigits(code, roomId, publicKeyOf(deviceSk)) });
    const { roomKey } = deriveRoom(secret);
    const terms = { roomId, roomKey, endsAt: endsAt ?? undefined, transport, clock, code, person, deviceSk, signal };
    try {
      const credential = await step(requestDevicePairing(terms));
      // a stranger could send such a link, and have this person speak in the stranger's name
      if ((acting() ?? credential.pubkey) !== credential.pubkey) throw new UselessLinkError(SOMEBODY_ELSES);
      keepPairedCredential(store, roomId, credential);
      noteDeviceAccount(store, roomId, credential.pubkey);
      return true;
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
