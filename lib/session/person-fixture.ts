import { vi } from 'vitest';
import { bundleSubscriptions } from '../nostr/bundled-subscriptions.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { createCredentialDirectory } from './credential-directory.ts';
import { followRoom } from './follow-room.ts';
import { ONLY_DESK } from './keeper/desk.ts';
import { keepWatchedRoom } from './keeper/keep-watched-room.ts';
import { authority, openSession, roomId, type SessionChanges, secret, type World } from './session-fixture.ts';
import type { KeptEpoch, KeptPeople, SessionPerson } from './session-options.ts';

type Session = ReturnType<typeof openSession>;

export type Person = ReturnType<typeof createPerson>;

/** A person with one device, who comes and goes. Between visits they keep what a device keeps. */
export function createPerson(world: World, name: string, { room, device, person, on }: SessionChanges = {}) {
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const deviceSk = generateDeviceKeys().secretKey;
  const sealKeys: Uint8Array[] = [];
  const told = { removed: vi.fn(), closed: vi.fn(), waiting: vi.fn(), gap: vi.fn() };
  let epoch: KeptEpoch | undefined;
  let people: KeptPeople | undefined;
  let resume: NostrEvent | undefined;
  let session: Session | null = null;
  let endWatch: (() => void) | null = null;

  /** Watches the room as the list of rooms does. */
  function watch(): () => void {
    const life = new AbortController();
    const { clock, relay } = world;
    const transport = bundleSubscriptions(device?.transport ?? relay.connect());
    const own = { deviceSk, sealSks: () => sealKeys.toReversed(), credential: resume ?? null };
    const context = { roomId, clock: device?.clock ?? clock, random: device?.random ?? (() => 0), signal: life.signal };
    const directory = createCredentialDirectory(context.clock);
    const known = { secret, authority, epoch, people: () => people, ...room };
    const followed = followRoom(context, {
      room: known,
      participant: identity.pubkey,
      device: own,
      transport,
      archive: device?.archive,
      presence: { onChange() {} },
      directory,
      keepsRoom: room?.authoritySk !== undefined,
      on: { epoch: keep, people: keepPeople },
      onMoved: () => keeper?.moved(),
      onStanding: (standing) => keeper?.serve(standing),
    });
    const keeper =
      room?.authoritySk &&
      keepWatchedRoom(followed, {
        ...context,
        keeper: { authoritySk: room.authoritySk, desk: room.desk ?? ONLY_DESK },
        room: known,
        device: own,
        participant: identity.pubkey,
        line: transport,
        directory,
      });
    followed.openLogs({ transport }).open(undefined, { silent: true });
    followed.listen();
    followed.follow();
    return () => {
      life.abort();
      keeper?.close();
      followed.close();
    };
  }

  function keep(kept: KeptEpoch): void {
    epoch = kept;
  }

  function keepPeople(kept: KeptPeople): void {
    people = kept;
  }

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
    /** What the device keeps of the room's keys. */
    get kept() {
      return epoch;
    },
    get isHere() {
      return session !== null;
    },
    here,
    /** The room is in the device's list, but not open. */
    watches(): void {
      if (!session) endWatch ??= watch();
    },
    looksAway(): void {
      endWatch?.();
      endWatch = null;
    },
    async comes(): Promise<void> {
      if (session) return;
      endWatch?.();
      endWatch = null;
      session = openSession(world, name, {
        room: { epoch, people: () => people, ...room },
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
          epoch: keep,
          people: keepPeople,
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
