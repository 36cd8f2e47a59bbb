import { vi } from 'vitest';
import type { NostrEvent } from '../nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { openSession, type SessionChanges, type World } from './session-fixture.ts';
import type { KeptEpoch, SessionPerson } from './session-options.ts';

type Session = ReturnType<typeof openSession>;

export type Person = ReturnType<typeof createPerson>;

/** Somebody with one device, who comes and goes, and keeps in between what a device keeps. */
export function createPerson(world: World, name: string, { room, device, person, on }: SessionChanges = {}) {
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const deviceSk = generateDeviceKeys().secretKey;
  const sealKeys: Uint8Array[] = [];
  const told = { removed: vi.fn(), closed: vi.fn(), waiting: vi.fn(), gap: vi.fn() };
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
    told,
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
        room: { epoch, ...room },
        device: { deviceSk, ...device },
        person: {
          identity,
          resume,
          sealKeys: sealKeys.slice(),
          async retainCredential(credential: NostrEvent, sealSk: Uint8Array) {
            resume = credential;
            sealKeys.push(sealSk.slice());
          },
          ...person,
        } as Partial<SessionPerson>,
        on: {
          ...told,
          epoch(kept) {
            epoch = kept;
          },
          ...on,
        },
      });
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
