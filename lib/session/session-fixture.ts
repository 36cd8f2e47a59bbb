import { createFakeClock, type FakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMemoryRelay, type MemoryRelay } from '../../testing/memory-relay.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { createRoomSession } from './room-session.ts';
import type { RoomSessionOptions, SessionPerson } from './session-options.ts';

export const secret = Uint8Array.from({ length: 32 }, (_, index) => index);
export const { roomId } = deriveRoom(secret);
export const authoritySk = new Uint8Array(32).fill(1);
export const authority = localIdentity(authoritySk).pubkey;

export type World = { readonly clock: FakeClock; readonly relay: MemoryRelay };
export const createWorld = (): World => ({
  clock: createFakeClock(undefined, settleQuickly),
  relay: createMemoryRelay(),
});

/** The options that differ from the usual ones. */
export type SessionChanges = {
  readonly [Group in 'room' | 'device' | 'person' | 'on']?: Partial<RoomSessionOptions[Group]>;
} & Pick<RoomSessionOptions, 'protocol'>;

export function openSession({ clock, relay }: World, name: string, changes: SessionChanges = {}) {
  const { room, device, person, on, protocol } = changes;
  const session = createRoomSession({
    room: { secret, authority, ...room },
    device: {
      clock,
      random: () => 0,
      transport: relay.connect(),
      deviceSk: generateDeviceKeys().secretKey,
      ...device,
    },
    person: { name, identity: localIdentity(generateDeviceKeys().secretKey), ...person } as SessionPerson,
    on,
    protocol,
  });
  const texts = () => session.chat.messages().map((message) => `${message.name}: ${message.text}`);
  return Object.assign(session, { texts });
}
