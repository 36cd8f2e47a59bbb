import { isHexKey, isWholeNumber } from '../../check.ts';
import { fromHex, fromUtf8, isSameBytes, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { PackageRoute } from '../engine/types.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { isAttempt, isCount, isRoomName, PACKAGE_ROUTE } from './fields.ts';
import { isPendingAdd, MOST_PENDING_ADDS, type PendingAdd } from './pending-adds.ts';
import { MlsRoomError } from './room-error.ts';
import type { RoomBinding } from './types.ts';

/**
 * A group's record in this browser, beside the engine's state: the name, the device that holds the leaf, and the messages. Records are
 * never changed in place.
 */
export type MlsRoomRecord = {
  readonly version: 1;
  readonly session: string;
  /** The generation of the engine's state with which the record was stored. */
  readonly generation: string;
  readonly name: string;
  readonly binding: RoomBinding;
  readonly history: readonly StoredMessage[];
  readonly keeper?: string;
  /** "Invitation1" belongs to other builds. */
  readonly profile?: 'Invitation1' | 'InvitationAdmins2';
  readonly invitation?: RoomInvitation;
  /** The way in which this device has joined. */
  readonly join?: RoomJoin;
  readonly ordering?: readonly { readonly slot: string; readonly attempt: number }[];
  /** The routes of newcomers whose Welcome has not gone out yet. */
  readonly packages?: readonly PackageRoute[];
  readonly pendingAdds?: readonly PendingAdd[];
};

export type RoomInvitation = {
  readonly groupId: string;
  readonly groupInstallation: string;
  /** The person's browser in which the record was made. `localAnchor` tells copies of it apart. */
  readonly hostInstallation: string;
  readonly localAnchor: string;
  readonly adminSetCommitment?: string;
  /** The digest of the invitation by which this device has joined. */
  readonly context?: string;
  /** The invitations of this device that may still be good. */
  readonly issued?: readonly string[];
};

type RoomJoin = {
  readonly operation: string;
  readonly adderRz: string;
  readonly introductionBox: string;
  readonly counter: string;
  readonly expiresAt: number;
};

type StoredMessage = Omit<RoomMessage, 'body' | 'epoch'> & { readonly epoch: string; readonly body: string };

export type RoomMessage = {
  /** "sent:" and the sender's own id, or "received:" and the hash of the envelope. */
  readonly id: string;
  readonly direction: 'sent' | 'received';
  readonly leaf: string;
  readonly epoch: bigint;
  readonly body: Uint8Array;
};

const MOST_MESSAGES = 512;
const MOST_MESSAGE_BYTES = 1_048_576;
const MOST_ISSUED = 64;
const MOST_PACKAGES = 64;
const MOST_ORDERING = 1024;

const BINDING: Shape = {
  credentialId: isHexKey,
  device: isHexKey,
  homeBox: isHexKey,
  installation: (value) => value === null || isHexKey(value),
  rendezvousKey: isHexKey,
};
const INVITATION: Shape = {
  groupId: isHexKey,
  groupInstallation: isHexKey,
  hostInstallation: isHexKey,
  localAnchor: isHexKey,
};
const INVITATION_OPTIONAL: Shape = {
  adminSetCommitment: isHexKey,
  context: isHexKey,
  issued: listOf(MOST_ISSUED, isHexKey),
};
const JOIN: Shape = {
  adderRz: isHexKey,
  counter: isCount,
  expiresAt: (value) => isWholeNumber(value) && value >= 0,
  introductionBox: isHexKey,
  operation: isHexKey,
};
const MESSAGE: Shape = {
  id: (value) => typeof value === 'string' && /^(?:sent|received):[0-9a-f]{64}$/.test(value),
  direction: (value) => value === 'sent' || value === 'received',
  leaf: isHexKey,
  epoch: isCount,
  body: (value) => typeof value === 'string' && /^(?:[0-9a-f]{2})*$/.test(value),
};
const RECORD: Shape = {
  version: (value) => value === 1,
  session: isHexKey,
  generation: (value) => isCount(value) && value !== '0',
  name: isRoomName,
  binding: (value) => hasShape(value, BINDING),
  history: listOf(MOST_MESSAGES, (value) => hasShape(value, MESSAGE)),
};
const RECORD_OPTIONAL: Shape = {
  keeper: isHexKey,
  profile: (value) => value === 'Invitation1' || value === 'InvitationAdmins2',
  invitation: (value) => hasShape(value, INVITATION, INVITATION_OPTIONAL),
  join: (value) => hasShape(value, JOIN),
  ordering: listOf(MOST_ORDERING, (value) => hasShape(value, { slot: isHexKey, attempt: isAttempt })),
  packages: listOf(MOST_PACKAGES, (value) => hasShape(value, PACKAGE_ROUTE)),
  pendingAdds: listOf(MOST_PENDING_ADDS, isPendingAdd),
};

/** Writes the record. The caller wipes the bytes. */
export const encodeRoomRecord = (record: MlsRoomRecord): Uint8Array => utf8(JSON.stringify(record));

/** Null for a record that is damaged or belongs to another group. */
export function readRoomRecord(bytes: Uint8Array, session: string): MlsRoomRecord | null {
  try {
    const value: unknown = JSON.parse(fromUtf8(bytes));
    if (!hasShape(value, RECORD, RECORD_OPTIONAL)) return null;
    const record = value as MlsRoomRecord;
    return record.session === session && isConsistent(record) ? record : null;
  } catch {
    return null;
  }
}

function isConsistent(record: MlsRoomRecord): boolean {
  const { binding, profile, invitation, join, history, ordering = [], packages = [], pendingAdds = [] } = record;
  const isAdmins = profile === 'InvitationAdmins2';
  const routes = pendingAdds.map(({ route }) => route);
  return (
    (binding.installation !== null || join !== undefined) &&
    (profile === undefined || invitation !== undefined) &&
    isAdmins === (invitation?.adminSetCommitment !== undefined) &&
    areDistinct(invitation?.issued ?? []) &&
    history.every(({ id, direction }) => id.startsWith(`${direction}:`)) &&
    areDistinct(history.map(({ id }) => id)) &&
    bytesOf(history) <= MOST_MESSAGE_BYTES &&
    areDistinct(ordering.map(({ slot, attempt }) => `${slot} ${attempt}`)) &&
    areDistinctRoutes(packages) &&
    areDistinctRoutes(routes) &&
    areDistinct(routes.map(({ leafId }) => leafId)) &&
    routes.every(({ homeBox }) => homeBox === binding.homeBox) &&
    pendingAdds.every(({ proposal, readback }) =>
      [proposal, readback].every((each) => !each || BigInt(each.generation) <= BigInt(record.generation)),
    )
  );
}

const areDistinctRoutes = (routes: readonly PackageRoute[]): boolean =>
  areDistinct(routes.map(({ packageId }) => packageId)) &&
  areDistinct(routes.map(({ welcomeMailbox }) => welcomeMailbox));

const bytesOf = (history: readonly StoredMessage[]): number =>
  history.reduce((bytes, { body }) => bytes + body.length / 2, 0);

/** The installation of the home server that keeps the group's records. A guest knows it from the invitation. */
export const installationOf = ({ binding, invitation }: MlsRoomRecord): string | null =>
  binding.installation ?? invitation?.groupInstallation ?? null;

export const messagesOf = ({ history }: MlsRoomRecord): readonly RoomMessage[] =>
  history.map(({ epoch, body, ...message }) => ({ ...message, epoch: BigInt(epoch), body: fromHex(body) }));

/** Adds a message. Old ones give way to it, and the same message again changes nothing. */
export function appendRoomHistory(record: MlsRoomRecord, message: RoomMessage): MlsRoomRecord {
  const { epoch, body, ...rest } = message;
  const stored = { ...rest, epoch: String(epoch), body: toHex(body) };
  const known = record.history.find(({ id }) => id === message.id);
  if (known) {
    const isSame = known.body === stored.body && known.leaf === stored.leaf && known.epoch === stored.epoch;
    if (!isSame) throw new MlsRoomError('replay');
    return record;
  }
  let history: readonly StoredMessage[] = [...record.history, stored];
  while (history.length > MOST_MESSAGES) history = withoutOldest(history, () => 1);
  while (bytesOf(history) > MOST_MESSAGE_BYTES) history = withoutOldest(history, ({ body }) => body.length);
  return { ...record, history };
}

/**
 * Makes room for the last message. The oldest one goes of those members who have written a quarter of all, or else the most: so a member who
 * writes without end pushes out only their own words.
 */
function withoutOldest(history: readonly StoredMessage[], sizeOf: (message: StoredMessage) => number) {
  const written = new Map<string, number>();
  for (const message of history) written.set(message.leaf, (written.get(message.leaf) ?? 0) + sizeOf(message));
  const writtenBy = ({ leaf }: StoredMessage) => written.get(leaf) ?? 0;
  const most = Math.max(...history.slice(0, -1).map(writtenBy));
  const all = [...written.values()].reduce((sum, each) => sum + each, 0);
  const oldest = history.findIndex((message) => writtenBy(message) >= Math.min(most, all / 4));
  return history.toSpliced(oldest, 1);
}

/**
 * Takes the author's name off messages that a former member sent under this leaf id. Guests choose the id of their leaf: with that of a
 * former member, they would be shown as the author of that member's messages.
 */
export function withNewcomer(record: MlsRoomRecord, leafId: string): MlsRoomRecord {
  const nobody = toHex(sha256(fromHex(leafId)));
  const history = record.history.map((message) => (message.leaf === leafId ? { ...message, leaf: nobody } : message));
  return { ...record, history };
}

/** Whether this text was sent before. Throws when another one was, under the same id. */
export function wasSent({ history }: MlsRoomRecord, id: string, body: Uint8Array): boolean {
  const known = history.find((message) => message.id === id);
  if (known && !isSameBytes(fromHex(known.body), body)) throw new MlsRoomError('replay');
  return known !== undefined;
}

/** Adds an invitation that this device has issued. Those that have run out give way to it. */
export function withIssued(record: MlsRoomRecord, id: string, isGood: (id: string) => boolean): MlsRoomRecord {
  const { invitation } = record;
  if (!invitation) throw new MlsRoomError('wrong-profile');
  const issued = [...(invitation.issued ?? []).filter((each) => each !== id && isGood(each)), id].slice(-MOST_ISSUED);
  return { ...record, invitation: { ...invitation, issued } };
}

export function withPackages(record: MlsRoomRecord, routes: readonly PackageRoute[]): MlsRoomRecord {
  const packages = [...(record.packages ?? []), ...routes];
  if (packages.length > MOST_PACKAGES || !areDistinctRoutes(packages)) throw new MlsRoomError('package-route-full');
  return { ...record, packages };
}

/** Takes out the routes of newcomers whose Welcome has gone out, or never will. */
export const withoutPackages = (record: MlsRoomRecord, isGone: (route: PackageRoute) => boolean): MlsRoomRecord => ({
  ...record,
  packages: (record.packages ?? []).filter((route) => !isGone(route)),
});
