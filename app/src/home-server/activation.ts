import { type Grantee, type GrantPair, READ_KINDS, readGrantPair } from '../../../lib/device-link/grant-event.ts';
import type { Box } from '../../../lib/device-link/ports.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { inTime } from '../../../lib/flow/until-aborted.ts';
import type { EventSigner, NostrEvent } from '../../../lib/nostr/event.ts';
import type { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import { ROOM_EVENT_KINDS } from '../../../lib/room/kinds.ts';
import { isStandalone, type OwnRelays } from './own-relays.ts';
import { buildRoomPermissionGrants, mostDevices, type RoomPermission, TERM_SECONDS } from './permission.ts';
import type { RoomRoutes } from './room-routes.ts';

export type ActivationRequest = Pick<RoomPermission, 'account' | 'room' | 'device' | 'scopes' | 'aliases' | 'box'> & {
  /** For whoever keeps the relay: the devices of the others, which it lets in. Null for a guest. */
  readonly guests: readonly Grantee[] | null;
  /** A last word of this device, by which the relay shows that it carries the room. */
  readiness(): Promise<NostrEvent>;
};

export type ActivationNeeds = {
  readonly routes: Pick<RoomRoutes, 'permissions' | 'selected' | 'save' | 'openScope' | 'signer'>;
  readonly relays: Pick<OwnRelays, 'boxes'>;
  /** Brings home servers into reach. */
  resume(account: string): Promise<unknown>;
  readonly lock: Lock;
  readonly clock: Clock;
};

/** Moves a room to a relay of the person's own, and back. Each fails with the sentence that is shown, and may be tried again. */
export type RoomActivation = {
  activate(request: ActivationRequest): Promise<void>;
  renew(room: string, readiness: ActivationRequest['readiness'], scopes: readonly string[]): Promise<void>;
  withdraw(room: string): Promise<void>;
  /** Withdraws the route of a room that is over, and waits neither for the signer nor for the relay. */
  release(room: string): Promise<void>;
};

/** Also held by whoever sends a file over the room's home server. */
export const activationLock = (room: string): string => `quendle.room-activation.${room}`;

const READINESS_MS = 15_000;

const OTHER_ACCOUNT = 'Sign in as this room’s saved account before changing Yarnel access.';

export function createRoomActivation({ routes, relays, resume, lock, clock }: ActivationNeeds): RoomActivation {
  const now = () => nowSeconds(clock);

  function signerOf(account: string): EventSigner {
    const { signer } = routes;
    if (signer?.pubkey !== account) throw new Error(OTHER_ACCOUNT);
    return signer;
  }

  async function reach(box: Box, account: string): Promise<void> {
    if (!isStandalone(box)) await resume(account);
    if (relays.boxes().some(({ routeId, eventUrl }) => routeId === box.routeId && eventUrl === box.eventUrl)) return;
    const what = isStandalone(box) ? 'standalone Vurn relay' : 'Yarnel pairing';
    throw new Error(`The saved ${what} is unavailable. Public routing remains held.`);
  }

  async function publish({ box, room }: RoomPermission, events: readonly NostrEvent[]): Promise<void> {
    if (events.length === 0) return;
    const pool = routes.openScope(box, room);
    try {
      for (const event of events) await pool.publish(event);
    } finally {
      pool.close();
    }
  }

  /** Grants end with their term, and a relay that is gone for good confirms nothing any more. */
  const hasGrants = ({ grants, expires }: RoomPermission) => grants.length > 0 && expires > now();

  async function revoke(permission: RoomPermission): Promise<void> {
    const { account, box, grants } = permission;
    signerOf(account);
    await reach(box, account);
    await publish(
      permission,
      grants.map(({ revoked }) => revoked),
    );
  }

  async function install(permission: RoomPermission, readiness: ActivationRequest['readiness']): Promise<void> {
    const { account, box, room, device, grants, expires } = permission;
    if (expires <= now()) throw new Error('This room’s Yarnel permission expired. Renew it before resuming.');
    await routes.save(permission, 'everywhere');
    await reach(box, account);
    await publish(
      permission,
      grants.map(({ active }) => active),
    );
    const event = await readiness();
    const ids = event.tags.filter(([name]) => name === 'd');
    const isOwn = event.kind === ROOM_EVENT_KINDS.ROSTER && event.pubkey === device;
    if (!isOwn || ids.length !== 1 || ids[0]?.[1] !== room) {
      throw new Error('Room readiness must be signed by this room’s current device.');
    }
    const pool = routes.openScope(box, room);
    try {
      await publishRoomReadiness(pool, event, clock);
    } finally {
      pool.close();
    }
    await routes.save({ ...permission, phase: 'active' });
  }

  async function grantsFor(
    terms: Pick<RoomPermission, 'account' | 'box' | 'scopes'>,
    devicesOf: (scope: string) => readonly Grantee[],
    previous: readonly GrantPair[] = [],
  ): Promise<Pick<RoomPermission, 'grants' | 'expires'>> {
    const { account, box, scopes } = terms;
    const signer = signerOf(account);
    const before = previous.map((pair) => readGrantPair(pair, account));
    // one end for all, whatever each of them had, and however long the signer takes
    const begun = now();
    const floor = Math.max(begun + TERM_SECONDS, ...before.map(({ terms: { expires } }) => expires + 1));
    const grants: GrantPair[] = [];
    for (const scope of scopes) {
      const own = before.filter(({ terms }) => terms.scope === scope);
      const order = { signer, box, scope, devices: devicesOf(scope), now: begun, previous: own, floor };
      const built = await buildRoomPermissionGrants(order);
      grants.push(...built.grants);
    }
    return { grants, expires: floor };
  }

  return {
    activate: (request) =>
      lock(activationLock(request.room), async () => {
        const { account, room, device, scopes, aliases, box, guests, readiness } = request;
        signerOf(account);
        const saved = routes.selected(room);
        if (saved) return install(resumed(saved, request, now()), readiness);
        const devices = guests && [{ persona: account, device }, ...guests];
        if (devices && devices.length > mostDevices(scopes.length)) {
          throw new Error('This room has more devices than one relay permission can name.');
        }
        const granted = devices
          ? await grantsFor(request, () => devices)
          : { grants: [], expires: now() + TERM_SECONDS };
        return install({ account, room, device, box, scopes, aliases, phase: 'installing', ...granted }, readiness);
      }),

    renew: (room, readiness, added) =>
      lock(activationLock(room), async () => {
        const saved = routes.selected(room);
        if (!saved || saved.phase === 'withdrawing') throw new Error('No renewable room permission is saved.');
        signerOf(saved.account);
        const { account, grants, phase } = saved;
        if (grants.length === 0) {
          throw new Error('Ask the Yarnel keeper to renew this device’s grant, then resume the room.');
        }
        if (phase === 'renewing' && saved.expires > now()) return install(saved, readiness);
        const known = grants.map((pair) => readGrantPair(pair, account).terms);
        const devicesOf = (scope: string) => {
          const own = known.filter((terms) => terms.scope === scope);
          return own.length > 0 ? own : known.filter((terms) => terms.scope === room);
        };
        const next = { ...saved, scopes: [...new Set([...saved.scopes, ...added])] };
        return install({ ...next, phase: 'renewing', ...(await grantsFor(next, devicesOf, grants)) }, readiness);
      }),

    withdraw: (room) =>
      lock(activationLock(room), async () => {
        const saved = routes.selected(room);
        if (!saved) return;
        signerOf(saved.account);
        if (hasGrants(saved)) {
          await routes.save({ ...saved, phase: 'withdrawing' }, 'everywhere');
          await revoke(saved);
        }
        await routes.save({ ...saved, phase: 'retired' });
      }),

    release: (room) =>
      lock(activationLock(room), async () => {
        for (const saved of routes.permissions().filter((permission) => permission.room === room)) {
          await routes.save({ ...saved, phase: 'retired' });
          if (!hasGrants(saved)) continue;
          revoke(saved).catch((error) => console.warn('A relay did not hear that a room is over:', error));
        }
      }),
  };
}

/** A change that did not come to its end goes on. */
function resumed(saved: RoomPermission, request: ActivationRequest, now: Seconds): RoomPermission {
  const { box, device, scopes } = request;
  const isSame = saved.box.routeId === box.routeId && saved.box.eventUrl === box.eventUrl && saved.device === device;
  if (!isSame) throw new Error('Finish the saved room transition before choosing another route or device.');
  if (saved.phase === 'withdrawing') throw new Error('Finish withdrawing this room’s grants first.');
  if (saved.grants.length > 0) return saved;
  const all = { ...saved, scopes: [...new Set([...saved.scopes, ...scopes])] };
  return saved.expires > now ? all : { ...all, phase: 'installing', expires: now + TERM_SECONDS };
}

/** Resolves when the relay has given back the very event. */
async function publishRoomReadiness(pool: RelayPool, event: NostrEvent, clock: Clock): Promise<void> {
  const { id, kind, tags } = event;
  const room = tags.find(([name]) => name === 'd')?.[1];
  if (!room || !READ_KINDS.includes(kind)) throw new Error('Missing room readiness scope.');
  const failure = 'Yarnel did not return the exact room readiness event.';
  let end = () => {};
  try {
    await inTime(clock, READINESS_MS, failure, async () => {
      const returned = new Promise<void>((resolve) => {
        end = pool.subscribe([{ ids: [id], kinds: [kind], '#d': [room] }], () => resolve());
      });
      await pool.publish(event);
      await returned;
    });
  } finally {
    end();
  }
}
