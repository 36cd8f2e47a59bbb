import { isHexKey } from '../../check.ts';
import { fromHex, fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { parseJson } from '../../parse-json.ts';
import { InvalidVaultError } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { mustHold } from '../rooms/room-error.ts';
import { memberGrantReference } from './bindings.ts';
import { isOneOf } from './fields.ts';
import type { RemovalEntry } from './membership-journal.ts';

/** What a person wants, and whom they have seen when they said so. */
export type RemovalPlan = {
  /** The caller's, 64 hex digits: the same plan under the same one counts once. */
  readonly operation: string;
  readonly members: readonly GroupMember[];
  /** Whether a stranger may have the device. */
  readonly compromised: boolean;
  /** The leaves to use home servers that end as well. */
  readonly grants: readonly { readonly node: string; readonly grant: string }[];
  /** The person's request to the keeper, when the device is their own. Its leave to use the home server ends then. */
  readonly request?: NonNullable<RemovalEntry['request']>;
};

/** What has to end with a device or a person that goes out of a group, and how far each of it has come. */
export type Removal = {
  /** "Committed": the group's keys are others now. */
  readonly mls: 'Pending' | 'Failed' | 'Committed';
  /** The person's word for the device. */
  readonly credential: 'Unchanged' | 'Pending' | 'Revoked' | 'Failed';
  /** The leaves to use home servers. */
  readonly grants: readonly RemovedGrant[];
};

export type RemovedGrant = {
  readonly node: string;
  readonly grant: string;
  readonly state: 'Pending' | 'Revoked' | 'Failed';
};

const MOST_GRANTS = 64;

const GRANT: Shape = { node: isHexKey, grant: isHexKey, state: isOneOf('Pending', 'Revoked', 'Failed') };
const isGrantList = listOf(MOST_GRANTS, (value) => hasShape(value, GRANT));
const REMOVAL: Shape = {
  mls: isOneOf('Pending', 'Failed', 'Committed'),
  credential: isOneOf('Unchanged', 'Pending', 'Revoked', 'Failed'),
  grants: (value) => isGrantList(value) && areDistinct((value as Removal['grants']).map(({ grant }) => grant)),
};

/** Writes a removal for the journal. One that could not be read again would end the persona with its next use. */
export function encodeRemoval({ mls, credential, grants }: Removal): string {
  const removal = { mls, credential, grants };
  mustHold(hasShape(removal, REMOVAL), 'malformed');
  return toHex(utf8(JSON.stringify(removal)));
}

export function decodeRemoval({ journal }: Pick<RemovalEntry, 'journal'>): Removal {
  const removal = parseJson(fromUtf8(fromHex(journal)));
  if (!hasShape(removal, REMOVAL)) throw new InvalidVaultError('Membership journal cannot be decoded');
  return removal as Removal;
}

/** Whether the request that goes with a removal is for the group's keeper, and ends the grants of that device alone. True without one. */
export function isRequestTo(keeper: string | undefined, persona: string, entry: RemovalEntry): boolean {
  const { session, kind, request } = entry;
  if (!request) return true;
  const { device, sessions, boxes } = request;
  const asked = boxes.map((box) => box + memberGrantReference(box, device));
  const ended = decodeRemoval(entry).grants.map(({ node, grant }) => node + grant);
  const isToKeeper = request.keeper === keeper && keeper !== persona;
  return isToKeeper && kind === 'device' && sessions.join() === session && ended.join() === asked.join();
}

/** The members who still have to go. The acting device is never among them: a member cannot remove themselves. */
export const leavesToRemove = (
  { kind, target }: Pick<RemovalEntry, 'kind' | 'target'>,
  members: readonly GroupMember[],
): readonly GroupMember[] =>
  members
    .filter((member) => !member.own && target === (kind === 'device' ? member.leafId : member.identity))
    .sort((one, other) => (one.leafId < other.leafId ? -1 : 1));

/** Nothing about it has to be done any more. */
export const isSettled = ({ mls, credential, grants }: Removal): boolean =>
  mls === 'Committed' &&
  (credential === 'Unchanged' || credential === 'Revoked') &&
  grants.every(({ state }) => state === 'Revoked');
