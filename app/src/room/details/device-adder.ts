import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { outerLink } from '../../../../lib/links/own-links.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { EventSigner } from '../../../../lib/nostr/event.ts';
import { areOnThisComputer } from '../../../../lib/nostr/relay-url.ts';
import { hostDevicePairing } from '../../../../lib/room/pairing/pairing-host.ts';
import { newPairingCode, pairingDigits } from '../../../../lib/room/pairing/pairing-wire.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { signerOf } from '../../account/who-goes-in.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { encodeShareFragment } from '../../open/share-fragment.ts';
import { roomDeviceKey } from '../../records/device-records.ts';

/** Lets the person's other devices into a room as the same person, from the first press until it is stopped. */
export type DeviceAdder = {
  /** For the other device. Null while none is let in. */
  readonly link: string | null;
  /** The room can't be reached from anywhere else. */
  readonly isOnThisComputer: boolean;
  readonly status: string;
  /** Each start makes another link, and the one before is worth nothing any more. */
  start(): void;
  stop(): void;
};

const WAITING = 'Waiting for your other device. Keep this room open.';

/** Null when the person's key is on another device: only that one can add more. A home node lets in each device by itself. */
export function createDeviceAdder(room: OpenRoom, onChange: () => void): DeviceAdder | null {
  const { session, transport, person, page } = room;
  const { clock, linkBase, webOrigin, dialogs } = page;
  const store = person.records;
  const identity = signerOf({ account: person.account, store, clock }, session.roomId, session.participant);
  if (!identity || !room.access || room.access.node) return null;
  let link: string | null = null;
  let status = '';
  let end = () => {};
  const say = (text: string) => {
    status = text;
    onChange();
  };

  function begin(access: RoomAccess, identity: EventSigner): void {
    const code = newPairingCode();
    const fragment = encodeShareFragment(access, { pairingCode: code, pairingPerson: session.participant });
    const { roomId, roomKey } = deriveRoom(access.secret);
    const deviceSk = roomDeviceKey(store, roomId, nowSeconds(clock), session.device);
    const ended = new AbortController();
    const owner = {
      current: () => !ended.signal.aborted && room.current(),
      signal: AbortSignal.any([ended.signal, room.signal]),
    };
    const host = hostDevicePairing({
      transport,
      clock,
      roomId,
      roomKey,
      code,
      deviceSk,
      identity,
      endsAt: access.endsAt ?? undefined,
      approve: (device) => dialogs.confirmInRoom(owner, question(pairingDigits(code, roomId, device))),
      onPaired: () => say('Added your other device to this room.'),
      onFailed: (_device, error) => say(`The device could not be added yet: ${messageOf(error)}`),
    });
    link = outerLink(`${linkBase}#${fragment}`, webOrigin);
    end = () => {
      host.close();
      ended.abort();
      wipe(deviceSk);
      wipe(roomKey);
      link = null;
      end = () => {};
    };
  }

  const start = () => {
    end();
    try {
      if (room.access) begin(room.access, identity);
      say(WAITING);
    } catch (error) {
      say(messageOf(error));
    }
  };

  room.onClose(() => end());
  // whoever comes with the old one may not get in any more
  room.onClose(room.on('link', () => link && start()));
  return {
    get link() {
      return link;
    },
    isOnThisComputer: areOnThisComputer(room.access.relays),
    get status() {
      return status;
    },
    start,
    stop() {
      end();
      say('Pairing link retired.');
    },
  };
}

const question = (digits: string) => ({
  title: 'Add this device?',
  message: `Your other device shows ${digits}. It will be you in this room for the next 12 hours. If it shows anything else, somebody else is asking.`,
  confirmLabel: 'Add device',
});
