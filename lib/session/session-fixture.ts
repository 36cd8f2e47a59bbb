import { createFakeClock, type FakeClock } from '../../testing/fake-clock.ts';
import { createMemoryRelay, type MemoryRelay } from '../../testing/memory-relay.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { createRoomSession } from './room-session.ts';
import type { RoomSessionOptions } from './session-options.ts';

export const secret = Uint8Array.from({ length: 32 }, (_, index) => index);
export const { roomId } = deriveRoom(secret);
export const authoritySk = new Uint8Array(32).fill(1);
const authority = localIdentity(authoritySk).pubkey;

export type World = { readonly clock: FakeClock; readonly relay: MemoryRelay };
export const createWorld = (): World => ({ clock: createFakeClock(), relay: createMemoryRelay() });

export function openSession({ clock, relay }: World, name: string, options: Partial<RoomSessionOptions> = {}) {
  const session = createRoomSession({
    secret,
    authority,
    clock,
    random: () => 0,
    name,
    transport: relay.connect(),
    deviceSk: generateDeviceKeys().secretKey,
    identity: localIdentity(generateDeviceKeys().secretKey),
    ...options,
  } as RoomSessionOptions);
  const texts = () => session.chat.messages().map((message) => `${message.name}: ${message.text}`);
  return Object.assign(session, { texts });
}
