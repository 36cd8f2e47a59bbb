import { isHexKey, isRecord } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { isHostName, type NodeAccess, type NodeGrant, type NodeReset, parseNodeAccessEvent } from './access-event.ts';

/** The owner of the ledger: one device in one room, and the key that grants access there. */
export type LedgerIdentity = { readonly authority: string; readonly roomId: string; readonly device: string };

/** Kept from one visit to the next. */
export type LedgerSnapshot = { readonly events: readonly NostrEvent[]; readonly acknowledged: readonly string[] };

/** The known grants of this device for the group's computers. Servers are host names. */
export type NodeGrantLedger = {
  /** Takes an access event from any source. Returns true when it was new. */
  offer(event: unknown, now?: Seconds): boolean;
  /** This device's valid grants for the server. */
  grantsFor(server: string, now: Seconds): readonly NodeGrant[];
  /** The newest of them, unless the server has confirmed it already. */
  ownToPost(server: string, now: Seconds): NostrEvent | null;
  /** Events that end access to the server, for any device, and that the server may not know yet. */
  carry(server: string, now: Seconds): readonly NostrEvent[];
  /** The server has confirmed the event. */
  acknowledge(server: string, eventId: string): void;
  /** Whether this device had access to the server, and it was revoked. */
  lockedOut(server: string, now: Seconds): boolean;
  snapshot(): LedgerSnapshot;
};

const MOST_GRANTS = 256;
const MOST_REVOCATIONS = 4096;
const MOST_RESETS = 256;
/** Expired grants are kept for this long, so that a device still knows that it had access. */
const KEPT_AFTER_EXPIRY_SECONDS = 7 * 24 * 60 * 60;
const LONGEST_ACKNOWLEDGEMENT = 300;

/** `kept` is an earlier result of `snapshot`, which is checked again. */
export function createGrantLedger(identity: LedgerIdentity, kept?: unknown): NodeGrantLedger {
  const [authority, roomId, device] = [identity.authority, identity.roomId, identity.device].map((key) =>
    key.toLowerCase(),
  ) as [string, string, string];
  const own = new Map<string, NodeGrant>();
  const revocations = new Map<string, NodeGrant>();
  const resets = new Map<string, NodeReset>();
  const acknowledged = new Set<string>();
  let latest = 0;

  function offer(event: unknown, now = 0): boolean {
    const result = parseNodeAccessEvent(event, { keepers: [authority] });
    if (!result.ok || result.parsed.roomId !== roomId) return false;
    const { parsed } = result;
    latest = Math.max(latest, parsed.createdAt);
    if (parsed.type === 'reset') return putNewer(resets, parsed.server, parsed, MOST_RESETS);

    const isOwn = parsed.device === device && putNewer(own, parsed.grantId, parsed, MOST_GRANTS);
    for (const [id, { expiration }] of own) {
      if (expiration + KEPT_AFTER_EXPIRY_SECONDS < Math.max(latest, now)) own.delete(id);
    }
    const isRevoked = parsed.status === 'revoked' && putNewer(revocations, parsed.grantId, parsed, MOST_REVOCATIONS);
    return isOwn || isRevoked;
  }

  const ownOn = (server: string) => [...own.values()].filter((grant) => grant.server === server);

  const isEnded = ({ grantId, server, status, createdAt }: NodeGrant) =>
    status === 'revoked' || revocations.has(grantId) || createdAt <= (resets.get(server)?.createdAt ?? -1);

  const grantsFor = (server: string, now: Seconds) =>
    ownOn(server).filter((grant) => grant.expiration > now && !isEnded(grant));

  const isAcknowledged = ({ server, event }: NodeAccess) => acknowledged.has(`${server}/${event.id}`);

  const events = () =>
    new Map([...own.values(), ...revocations.values(), ...resets.values()].map(({ event }) => [event.id, event]));

  const { events: keptEvents, acknowledged: keptMarks } = isRecord(kept) ? kept : {};
  if (Array.isArray(keptEvents)) for (const event of keptEvents) offer(event);
  if (Array.isArray(keptMarks)) {
    const held = events();
    for (const mark of keptMarks) if (isMark(mark) && held.has(markedEvent(mark))) acknowledged.add(mark);
  }

  return {
    offer,
    grantsFor,
    ownToPost(server, now) {
      const newest = newestGrant(grantsFor(server, now));
      return newest && !isAcknowledged(newest) ? newest.event : null;
    },
    carry: (server, now) =>
      [...revocations.values(), ...resets.values()]
        .filter((access) => access.server === server && access.expiration > now && !isAcknowledged(access))
        .map(({ event }) => event),
    acknowledge: (server, eventId) => void acknowledged.add(`${server}/${eventId}`),
    lockedOut: (server, now) => grantsFor(server, now).length === 0 && ownOn(server).some(isEnded),
    snapshot() {
      const held = events();
      return {
        events: [...held.values()],
        acknowledged: [...acknowledged].filter((mark) => held.has(markedEvent(mark))),
      };
    },
  };
}

export const newestGrant = (grants: readonly NodeGrant[]): NodeGrant | null =>
  grants.reduce<NodeGrant | null>(
    (newest, each) => (newest && newest.createdAt >= each.createdAt ? newest : each),
    null,
  );

/** The entry that came last is kept longest. */
function putNewer<Access extends NodeAccess>(
  held: Map<string, Access>,
  key: string,
  access: Access,
  most: number,
): boolean {
  if ((held.get(key)?.createdAt ?? -1) >= access.createdAt) return false;
  held.delete(key);
  held.set(key, access);
  if (held.size > most) held.delete(held.keys().next().value ?? '');
  return true;
}

const markedEvent = (mark: string) => mark.slice(mark.lastIndexOf('/') + 1);

const isMark = (mark: unknown): mark is string =>
  typeof mark === 'string' &&
  mark.length <= LONGEST_ACKNOWLEDGEMENT &&
  isHostName(mark.slice(0, Math.max(0, mark.lastIndexOf('/')))) &&
  isHexKey(markedEvent(mark));
