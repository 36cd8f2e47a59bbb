import { devicePrefix } from '../encoding/client-ids.ts';
import type { RegistryRow } from '../store/keeper-rows.ts';
import type { CarriedOwners } from './carried.ts';

/** One device of one person, as the keeper's device has seen it. Times are seconds. */
export type RegistryEntry = Omit<RegistryRow, 'boardId' | 'recordedEpoch' | 'intentId'>;

/** An event of the board that was accepted, as far as it tells of the device that sent it. Times are whole seconds. */
export type DeviceObservation = {
  readonly participant: string;
  readonly device: string;
  /** The public key with which the event was signed. */
  readonly subKey: string;
  readonly epoch: number;
  readonly at: number;
  readonly credentialExpiresAt: number;
  readonly receivedAt: number;
};

/** Adds an event to what is known of a device. To be called for each event as it comes, so that they need not all be read later. */
export function hearOfDevice(known: RegistryEntry | undefined, heard: DeviceObservation): RegistryEntry {
  const { participant, device, subKey, epoch, at, credentialExpiresAt, receivedAt } = heard;
  const latest = { latestSubKey: subKey, latestSubKeyEpoch: epoch, credentialExpiresAt };
  if (!known) {
    const times = { firstSeen: at, lastSeen: at, firstReceived: receivedAt };
    return {
      participant,
      device,
      prefix: devicePrefix(device),
      ...latest,
      ...times,
      revoked: false,
      conflicted: false,
    };
  }
  // relays give old events at any time. Within an epoch a device signs with one key, and each new approval runs out later
  const isLatest =
    epoch > known.latestSubKeyEpoch ||
    (epoch === known.latestSubKeyEpoch && credentialExpiresAt > known.credentialExpiresAt);
  return {
    ...known,
    ...(isLatest && latest),
    firstSeen: Math.min(known.firstSeen, at),
    lastSeen: Math.max(known.lastSeen, at),
    firstReceived: Math.min(known.firstReceived, receivedAt),
  };
}

/** The devices of one epoch: those that have sent something in it, and those that its record has carried on for members. */
export function buildDeviceRegistry(
  known: readonly RegistryEntry[],
  {
    epoch,
    keep,
    members,
  }: { readonly epoch: number; readonly keep: readonly string[]; readonly members: readonly string[] },
): readonly RegistryEntry[] {
  const owners = new Map<string, number>();
  for (const { device } of known) owners.set(device, (owners.get(device) ?? 0) + 1);
  return known
    .filter(
      ({ latestSubKeyEpoch, prefix, participant }) =>
        latestSubKeyEpoch === epoch || (keep.includes(prefix) && members.includes(participant)),
    )
    .map((entry) => ({ ...entry, conflicted: (owners.get(entry.device) ?? 0) > 1 }));
}

/** Finds the owners of the devices that a record carries on, among devices that were known before its date. */
export function attributeCarriedOwners(
  known: readonly Pick<RegistryEntry, 'participant' | 'prefix' | 'firstSeen'>[],
  cutTime: number,
): CarriedOwners {
  const owners = new Map<string, readonly string[]>();
  for (const { participant, prefix, firstSeen } of known) {
    if (firstSeen > cutTime) continue;
    owners.set(prefix, [...new Set([...(owners.get(prefix) ?? []), participant])].sort());
  }
  return { owners, complete: false };
}
