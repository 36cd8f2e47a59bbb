import { isHexKey, isPositiveInteger } from '../../check.ts';
import { fromHex } from '../../crypto/bytes.ts';
import { boxEventsUrl } from '../../device-link/card.ts';
import { GRANT_KIND } from '../../device-link/grant-event.ts';
import type { Box } from '../../device-link/ports.ts';
import { readStrictEvent } from '../../gift-wrap/strict-event.ts';
import type { NostrEvent, UnsignedEvent } from '../../nostr/event.ts';
import { isGrantId } from '../formats/inbox-permission.ts';
import { hasShape, listOf, type Shape } from '../formats/shape.ts';
import { grantScope } from './bindings.ts';
import { isAscending, isOneOf, isRoomLabel } from './fields.ts';
import { isBox } from './keeper-approval.ts';

/**
 * A member's device may use a home server for private groups. The keeper signs the end of it at the same time: it can be taken back
 * when their signer is away.
 */
export type SavedQmlsGrant = GrantHolder & {
  readonly version: 1;
  readonly box: Box;
  /** The groups in which the device is, by session. */
  readonly rooms: readonly { readonly session: string; readonly name: string; readonly leaf: string }[];
  /** When it ends by itself. A device that is in groups keeps it. */
  readonly revokeAfter: number | null;
  readonly state: 'installing' | 'active' | 'revoking' | 'revoked';
  readonly active: NostrEvent;
  readonly revocation: NostrEvent;
};

export type GrantHolder = {
  readonly node: string;
  /** The keeper. */
  readonly issuer: string;
  readonly persona: string;
  readonly device: string;
  readonly grantId: string;
  /** Whole seconds. */
  readonly expiration: number;
};

/** What the device may read there, and how much it may keep. */
const READ_KIND = '1460';
const MOST_STORED_BYTES = '67108864';
const MOST_ROOMS = 64;

export const HOLDER: Shape = {
  node: isHexKey,
  issuer: isHexKey,
  persona: isHexKey,
  device: isHexKey,
  grantId: isGrantId,
  expiration: isPositiveInteger,
};
const ROOM: Shape = { session: isHexKey, name: isRoomLabel, leaf: isHexKey };
const GRANT: Shape = {
  ...HOLDER,
  version: isOneOf(1),
  box: isBox,
  rooms: listOf(MOST_ROOMS, (value) => hasShape(value, ROOM)),
  revokeAfter: (value) => value === null || isPositiveInteger(value),
  state: isOneOf('installing', 'active', 'revoking', 'revoked'),
  active: (value) => readStrictEvent(value) !== null,
  revocation: (value) => readStrictEvent(value) !== null,
};

/** Makes the event of a grant, which the keeper signs. */
export function qmlsGrantTemplate(
  { node, persona, device, grantId, expiration }: GrantHolder,
  status: 'active' | 'revoked',
  createdAt: number,
): UnsignedEvent {
  const tags = [
    ['t', 'event-grant'],
    ['server', boxEventsUrl(fromHex(node))],
    ['d', grantScope(device)],
    ['p', persona],
    ['device', device],
    ['grant', grantId],
    ['read', READ_KIND],
    ['expiration', String(expiration)],
    ['qmls', MOST_STORED_BYTES],
    ['status', status],
  ];
  return { kind: GRANT_KIND, created_at: createdAt, tags, content: '' };
}

export function isSavedGrant(value: unknown): value is SavedQmlsGrant {
  if (!hasShape(value, GRANT)) return false;
  const grant = value as SavedQmlsGrant;
  const { node, box, rooms, revokeAfter, active, revocation } = grant;
  return (
    box.eventUrl === boxEventsUrl(fromHex(node)) &&
    isAscending(rooms.map(({ session }) => session)) &&
    (revokeAfter === null || rooms.length === 0) &&
    revocation.created_at > active.created_at &&
    isEventOf(active, grant, 'active') &&
    isEventOf(revocation, grant, 'revoked')
  );
}

function isEventOf(event: NostrEvent, grant: SavedQmlsGrant, status: 'active' | 'revoked'): boolean {
  const { pubkey, kind, created_at, tags, content } = event;
  const expected = qmlsGrantTemplate(grant, status, created_at);
  return pubkey === grant.issuer && JSON.stringify({ kind, created_at, tags, content }) === JSON.stringify(expected);
}
