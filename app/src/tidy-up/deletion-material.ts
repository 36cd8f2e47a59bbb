import { isHexKey, isPositiveInteger, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { cleanRelayUrls, MAX_POOL_RELAYS } from '../../../lib/nostr/relay-url.ts';
import { type RoomInvitation, roomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { type EpochKey, isEpoch } from '../../../lib/room/room-keys.ts';
import { readUploads, type UploadRecord } from '../files/upload-records.ts';
import { readAllRecords, readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

/**
 * What it takes to delete everything that one person has of a room on relays and file servers. It outlives the room in their list:
 * a relay may be away for weeks.
 */
export type DeletionMaterial = {
  readonly roomId: string;
  /**
   * The person’s visits to the room. A person who returns after they had forgotten it, or with another account, is there with another
   * device key.
   */
  readonly visits: readonly RoomVisit[];
  /** Tells the account's record of how far it has read. Null where the way into the room is not known any more. */
  readonly secret: Uint8Array | null;
  /**
   * The keys of the last week, the newest first: under them the device may have confirmed messages, and the room may have been
   * ended.
   */
  readonly epochs: readonly EpochKey[];
  /** The invitation by which people come in, with the key that signs for it on the device that made it. Old links have none. */
  readonly link: { readonly invitation: RoomInvitation; readonly inviterSk: Uint8Array | null } | null;
  readonly relays: readonly string[];
  /** The home node on which the room lives, as its keeper names it. It deletes all of the room with its end. */
  readonly node: NostrEvent | null;
  /** When the room ends, or has ended. Null when it has no end. */
  readonly endsAt: Seconds | null;
  /** Its people delete it then. */
  readonly destruct: boolean;
  /** When deletion was first tried. A relay that is silent is not waited for forever after that. Null before the first try. */
  readonly triedSince: Seconds | null;
};

export type RoomVisit = {
  readonly deviceSk: Uint8Array;
  /** Only this key can delete them. */
  readonly uploads: readonly UploadRecord[];
  /** The person wants it deleted, whatever becomes of the room. */
  readonly isUnwanted: boolean;
};

/** One person's material for deletion, by room. */
export interface DeletionMaterials {
  /** The room is being left, or forgotten, or ends, or the person goes in with another account. */
  keep(material: DeletionMaterial): void;
  /** Together with what was kept before. Keeps nothing. */
  joined(material: DeletionMaterial): DeletionMaterial;
  /** Throws when it cannot be opened. */
  of(roomId: string): DeletionMaterial | null;
  /** The material of all rooms whose record can be opened. */
  all(): readonly DeletionMaterial[];
  /** Gives since when it is tried to delete what they left, or to hear whether that must be. */
  tried(roomId: string, now: Seconds): number;
  /** Nothing is left that these could delete. The person may have come back meanwhile, and left again. */
  settled(roomId: string, visits: readonly RoomVisit[]): void;
}

const MATERIAL = 'quendle.deletion-material.v1.';

export function createDeletionMaterials(store: PersonStore): DeletionMaterials {
  const of = (roomId: string) => readRecord(store, MATERIAL + roomId, readMaterial);

  const put = (material: DeletionMaterial) => writeRecord(store, MATERIAL + material.roomId, write(material));

  function joined(material: DeletionMaterial): DeletionMaterial {
    const before = of(material.roomId);
    return before ? join(before, material) : material;
  }

  return {
    of,
    joined,
    keep: (material) => put(joined(material)),
    all: () => readAllRecords(store, MATERIAL, readMaterial).flatMap(({ value }) => value ?? []),
    tried(roomId, now) {
      const material = of(roomId);
      const since = material?.triedSince ?? null;
      // a date that lay ahead would have it tried for ever
      if (since !== null && since <= now) return since;
      if (material) put({ ...material, triedSince: now });
      return now;
    },
    settled(roomId, visits) {
      const material = of(roomId);
      if (!material) return;
      const gone = new Set(visits.map(({ deviceSk }) => toHex(deviceSk)));
      const left = material.visits.filter(({ deviceSk }) => !gone.has(toHex(deviceSk)));
      if (left.length > 0) put({ ...material, visits: left });
      else store.remove(MATERIAL + roomId);
    },
  };
}

/** Whether the person’s own words are to be deleted: the person wants it so, or the room has ended for all members. */
export const isToBeDeleted = (material: DeletionMaterial, now: Seconds): boolean =>
  hasDestructed(material, now) || material.visits.some(({ isUnwanted }) => isUnwanted);

export const hasDestructed = ({ destruct, endsAt }: DeletionMaterial, now: Seconds): boolean =>
  destruct && endsAt !== null && endsAt <= now;

function join(before: DeletionMaterial, now: DeletionMaterial): DeletionMaterial {
  const visits = new Map(before.visits.map((visit) => [toHex(visit.deviceSk), visit]));
  for (const visit of now.visits) {
    const same = visits.get(toHex(visit.deviceSk));
    const isUnwanted = visit.isUnwanted || same?.isUnwanted === true;
    const uploads = new Map([...(same?.uploads ?? []), ...visit.uploads].map((upload) => [upload.url, upload]));
    visits.set(toHex(visit.deviceSk), { ...visit, uploads: [...uploads.values()], isUnwanted });
  }
  const epochs = new Map([...now.epochs, ...before.epochs].map((epoch) => [epoch.id, epoch]));
  const ends = [before.endsAt, now.endsAt].filter((end) => end !== null);
  return {
    roomId: now.roomId,
    visits: [...visits.values()],
    secret: now.secret ?? before.secret,
    epochs: [...epochs.values()].sort((a, b) => b.epoch - a.epoch),
    link: before.link?.inviterSk && !now.link?.inviterSk ? before.link : now.link,
    relays: [...new Set([...now.relays, ...before.relays])].slice(0, MAX_POOL_RELAYS),
    node: now.node ?? before.node,
    endsAt: ends.length > 0 ? Math.min(...ends) : null,
    destruct: before.destruct || now.destruct,
    triedSince: now.triedSince,
  };
}

function write({ visits, secret, epochs, link, ...rest }: DeletionMaterial): object {
  return {
    ...rest,
    visits: visits.map((visit) => ({ ...visit, deviceSk: toHex(visit.deviceSk) })),
    secret: secret && toHex(secret),
    epochs: epochs.map((each) => ({ ...each, key: toHex(each.key) })),
    link: link && {
      invitation: { ...link.invitation, bearer: toHex(link.invitation.bearer) },
      inviterSk: link.inviterSk && toHex(link.inviterSk),
    },
  };
}

function readMaterial(value: unknown): DeletionMaterial | null {
  if (!isRecord(value) || !Array.isArray(value.visits) || !Array.isArray(value.epochs)) return null;
  const { roomId, visits, secret, epochs, link, relays, node, endsAt, destruct, triedSince } = value;
  if (!isHexKey(roomId)) return null;
  return {
    roomId,
    visits: visits.flatMap((visit) => readVisit(visit) ?? []),
    secret: isHexKey(secret) ? fromHex(secret) : null,
    epochs: epochs.flatMap((epoch) => readEpochKey(epoch) ?? []),
    link: readLink(link),
    relays: Array.isArray(relays) ? cleanRelayUrls(relays) : [],
    node: readEvent(node),
    endsAt: isPositiveInteger(endsAt) ? endsAt : null,
    destruct: destruct === true,
    triedSince: isPositiveInteger(triedSince) ? triedSince : null,
  };
}

function readVisit(value: unknown): RoomVisit | null {
  if (!isRecord(value) || !isHexKey(value.deviceSk)) return null;
  const { deviceSk, uploads, isUnwanted } = value;
  return { deviceSk: fromHex(deviceSk), uploads: readUploads(uploads) ?? [], isUnwanted: isUnwanted === true };
}

function readEpochKey(value: unknown): EpochKey | null {
  if (!isRecord(value) || !isEpoch(value.epoch) || !isHexKey(value.id) || !isHexKey(value.key)) return null;
  return { epoch: value.epoch, id: value.id, key: fromHex(value.key) };
}

function readLink(value: unknown): DeletionMaterial['link'] {
  if (!isRecord(value) || !isRecord(value.invitation)) return null;
  const { bearer, inviter, persistent, authority, ownerApprovedRoom } = value.invitation;
  if (!isHexKey(bearer) || !isHexKey(inviter)) return null;
  const invitation = {
    ...roomInvitation(fromHex(bearer), inviter, persistent === true),
    ...(isHexKey(authority) && { authority }),
    ...(isHexKey(ownerApprovedRoom) && { ownerApprovedRoom }),
  };
  return { invitation, inviterSk: isHexKey(value.inviterSk) ? fromHex(value.inviterSk) : null };
}
