import { isHexKey, isWholeNumber } from '../../check.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { boxEventsUrl, nodeOfEventUrl } from '../../device-link/card.ts';
import { GRANT_KIND } from '../../device-link/grant-event.ts';
import { readStrictEvent } from '../../gift-wrap/strict-event.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { fromBase32 } from '../../nostr/onion-host.ts';

/** A keeper lets one device leave requests on their own home server, where no relay sees them. */
export type KeeperInboxPermission = {
  readonly event: NostrEvent;
  readonly node: string;
  readonly keeper: string;
  /** The device that may leave requests there. */
  readonly device: string;
  readonly grant: string;
  /** Whole seconds. */
  readonly expiration: number;
};

const NAMES = ['t', 'server', 'device', 'grant', 'expiration', 'status'];
const LABEL = 'keeper-inbox-deposit';
const LONGEST_PART = 128;
const DECIMAL = /^(0|[1-9]\d*)$/;
/** Clocks differ by as much. */
const AHEAD_SECONDS = 300;
const LONGEST_LIFETIME_SECONDS = 2_592_000;

/** The key of the home server that an address names. */
export function boxKeyOfEventsUrl(url: string): string {
  // letters of a host have no case
  const node = nodeOfEventUrl(url.toLowerCase());
  if (!node) throw new Error('The paired Yarnel address has no canonical node key.');
  return toHex(fromBase32(node));
}

export const isGrantId = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{32}$/.test(value);

/** Throws what is wrong with it. `now` in whole seconds. */
export function readKeeperInboxPermission(
  value: unknown,
  now: number,
  expected: 'active' | 'revoked' = 'active',
): KeeperInboxPermission {
  const permission = parseKeeperInboxPermission(value, expected);
  if (isPermissionOpen(permission, now)) return permission;
  throw new Error('The keeper inbox permission is expired or outside its maximum lifetime.');
}

/** Whether it counts at this time, in whole seconds. */
export const isPermissionOpen = ({ event, expiration }: KeeperInboxPermission, now: number): boolean =>
  event.created_at <= now + AHEAD_SECONDS && expiration > now && expiration <= now + LONGEST_LIFETIME_SECONDS;

/** Reads a permission. The result does not depend on the time. */
export function parseKeeperInboxPermission(
  value: unknown,
  expected: 'active' | 'revoked' = 'active',
): KeeperInboxPermission {
  const event = readStrictEvent(value);
  const isForm =
    event?.kind === GRANT_KIND &&
    event.content === '' &&
    event.tags.length === NAMES.length &&
    event.tags.every((tag) => tag.length === 2 && tag.every((part) => part.length <= LONGEST_PART));
  if (!isForm) throw new Error('Invalid signed keeper inbox permission.');

  const tags = new Map(event.tags as readonly [string, string][]);
  if (!NAMES.every((name) => tags.has(name))) throw new Error('Invalid keeper inbox permission tags.');
  const [label, server = '', device, grant, end = '', status] = NAMES.map((name) => tags.get(name));
  const expiration = DECIMAL.test(end) ? Number(end) : null;
  const node = boxKeyOfEventsUrl(server);
  const isScope =
    label === LABEL &&
    status === expected &&
    isHexKey(device) &&
    isGrantId(grant) &&
    isWholeNumber(expiration) &&
    server === boxEventsUrl(fromHex(node));
  if (!isScope) throw new Error('Invalid keeper inbox permission scope.');
  return { event, node, keeper: event.pubkey, device, grant, expiration };
}
