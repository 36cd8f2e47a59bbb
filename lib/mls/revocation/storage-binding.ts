import { isHexKey } from '../../check.ts';
import type { Box } from '../../device-link/ports.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { GroupMember } from '../engine/types.ts';
import {
  boxKeyOfEventsUrl,
  parseKeeperInboxPermission,
  readKeeperInboxPermission,
} from '../formats/inbox-permission.ts';
import { hasShape, type Shape } from '../formats/shape.ts';
import { standaloneRevocationId } from './bindings.ts';
import { ensure } from './ensure.ts';
import { isBox } from './keeper-approval.ts';
import type { PrivateDestination } from './standalone-state.ts';

/**
 * The way of a request to the keeper of a home server. In groups without a keeper, a person asks that keeper to take a lost device of
 * theirs off the server. The request goes to that server alone, on the one way that was chosen for it, and never to relays.
 */
export type StorageRequestBinding = {
  readonly operation: string;
  readonly sender: string;
  readonly keeper: string;
  /** The lost one. */
  readonly device: string;
  /** The home server on which it is. */
  readonly node: string;
  readonly box: Box;
  readonly permission: NostrEvent;
  /** The device that brings the request there. */
  readonly transmitter: string;
  /** Where the lost one was seen. */
  readonly source?: { readonly session: string; readonly leaf: string };
};

/** What a person has chosen for one lost device. */
export type StorageTarget = {
  readonly leaf: string;
  readonly expectedStorageKeeper: string;
  readonly box: Box;
  readonly permission: NostrEvent;
};

/** The person and the device that ask. */
export type Asker = { readonly persona: string; readonly device: string };

const SOURCE: Shape = { session: isHexKey, leaf: isHexKey };
export const BINDING: Shape = {
  operation: isHexKey,
  sender: isHexKey,
  keeper: isHexKey,
  device: isHexKey,
  node: isHexKey,
  box: isBox,
  // read together with the binding
  permission: () => true,
  transmitter: isHexKey,
};
export const BINDING_OPTIONAL: Shape = { source: (value) => hasShape(value, SOURCE) };

/** Whether the fields fit together. Each was checked by itself before. */
export function isWholeBinding(binding: StorageRequestBinding): boolean {
  const { operation, sender, keeper, device, node, box, permission, transmitter } = binding;
  try {
    // the permission may have run out since
    const read = parseKeeperInboxPermission(permission);
    const isFor = read.keeper === keeper && read.node === node && read.device === transmitter;
    const isNamed = sender !== keeper && operation === standaloneRevocationId(sender, keeper, device);
    return isFor && isNamed && boxKeyOfEventsUrl(box.eventUrl) === node;
  } catch {
    return false;
  }
}

/** Whether a request goes the way that was chosen for it. */
export const leadsTo = (
  { keeper, node, box, permission, transmitter }: StorageRequestBinding,
  destination: PrivateDestination | undefined,
): boolean =>
  destination?.keeper === keeper &&
  destination.node === node &&
  destination.routeId === box.routeId &&
  destination.eventUrl === box.eventUrl &&
  destination.permissionId === permission.id &&
  destination.transmittingDevice === transmitter;

/**
 * The lost device as its group has it. Throws unless it belongs to the asker, and lies where the permission leads: a permission of another
 * server would tell its keeper about a device that is none of their business.
 */
export function selectStorageRevocationTarget(
  { persona, device }: Asker,
  members: readonly GroupMember[],
  { leaf, expectedStorageKeeper, box, permission }: StorageTarget,
  now: number,
): GroupMember {
  const isChosen = [persona, device, leaf, expectedStorageKeeper].every(isHexKey) && expectedStorageKeeper !== persona;
  ensure(isChosen, 'Independently select the expected storage keeper and a different enrolled device.');

  const { keeper, node, device: allowed } = readKeeperInboxPermission(permission, now);
  ensure(
    keeper === expectedStorageKeeper && node === boxKeyOfEventsUrl(box.eventUrl) && allowed === device,
    'The signed permission differs from the expected storage keeper, selected node or current transmitting device.',
  );

  const isCurrent = (member: GroupMember) =>
    member.identity === persona && !member.pending && member.homeBox === node && member.bindingExpiresAt > now;
  const [own, another] = members.filter((member) => member.own);
  ensure(
    own !== undefined && !another && isCurrent(own) && own.device === device,
    'The unique current committed local leaf is missing, changed or expired.',
  );

  const lost = members.find(({ leafId }) => leafId === leaf);
  ensure(
    lost !== undefined && !lost.own && isCurrent(lost) && lost.device !== device,
    'Select a current committed nonlocal device belonging to this account on the selected node.',
  );
  const isElsewhere = (member: GroupMember) =>
    member.device === lost.device &&
    (member.identity !== persona || member.pending || member.own || member.homeBox !== node);
  ensure(!members.some(isElsewhere), 'The target device has conflicting native roster bindings.');
  return lost;
}

/** Always with the fields in this order: bindings are compared as texts. */
export function bindingFor(
  { persona, device }: Asker,
  session: string,
  lost: GroupMember,
  { expectedStorageKeeper: keeper, box, permission }: StorageTarget,
): StorageRequestBinding {
  return {
    operation: standaloneRevocationId(persona, keeper, lost.device),
    sender: persona,
    keeper,
    device: lost.device,
    node: lost.homeBox,
    box: { eventUrl: box.eventUrl, routeId: box.routeId },
    permission,
    transmitter: device,
    source: { session, leaf: lost.leafId },
  };
}
