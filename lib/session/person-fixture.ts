import { vi } from 'vitest';
import type { NostrEvent } from '../nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { openSession, type World } from './session-fixture.ts';
import type { KeptEpoch, RoomSessionOptions } from './session-options.ts';

type Session = ReturnType<typeof openSession>;

export type Person = ReturnType<typeof createPerson>;

/** Somebody with one device, who comes and goes, and keeps in between what a device keeps. */
export function createPerson(world: World, name: string, options: Partial<RoomSessionOptions> = {}) {
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const deviceSk = generateDeviceKeys().secretKey;
  const sealKeys: Uint8Array[] = [];
  const told = { onRemoved: vi.fn(), onClosed: vi.fn(), onEpochWaiting: vi.fn(), onEpochGap: vi.fn() };
  let epoch: KeptEpoch | undefined;
  let resume: NostrEvent | undefined;
  let session: Session | null = null;

  const here = (): Session => {
    if (!session) throw new Error(`${name} is not in the room`);
    return session;
  };

  return {
    name,
    pubkey: identity.pubkey,
    ...told,
    get epoch() {
      return epoch?.epoch ?? 0;
    },
    get isHere() {
      return session !== null;
    },
    here,
    async comes(): Promise<void> {
      if (session) return;
      session = openSession(world, name, {
        ...{ identity, deviceSk, resume, epoch, sealKeys: sealKeys.slice(), ...told },
        async retainCredential(credential: NostrEvent, sealSk: Uint8Array) {
          resume = credential;
          sealKeys.push(sealSk.slice());
        },
        onEpoch(kept: KeptEpoch) {
          epoch = kept;
        },
        ...options,
      } as Partial<RoomSessionOptions>);
      try {
        await session.join();
      } catch (error) {
        session = null;
        throw error;
      }
      await world.clock.pass(1000);
    },
    async goes(): Promise<void> {
      const leaving = session?.leave();
      session = null;
      await world.clock.pass(3000);
      await leaving;
    },
    async says(text: string): Promise<void> {
      await here().chat.send(text);
      await world.clock.pass(1000);
    },
    reads: () => here().texts(),
  };
}
