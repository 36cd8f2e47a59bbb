import type { ScopeKey } from '../../../lib/room/room-keys.ts';

/**
 * What it takes to delete everything that one person has of a room on relays and file servers. It outlives the room in their list:
 * a relay may be away for weeks.
 */
export type DeletionMaterial = {
  readonly roomId: string;
  /** With which this device has spoken there. Whoever comes back has another one. */
  readonly deviceKeys: readonly Uint8Array[];
  /** On the device that made the room's link. */
  readonly inviter: { readonly secretKey: Uint8Array; readonly invitationId: string } | null;
  /** Conversations in which it may have confirmed messages. */
  readonly streams: readonly ScopeKey[];
  readonly relays: readonly string[];
  /** In whole seconds, or null when the room has none. */
  readonly endsAt: number | null;
  /** Its people delete it when it ends. */
  readonly destruct: boolean;
  /** Whole seconds. From then on nobody waits for ever for a relay that is silent. Null before the first try. */
  readonly triedSince: number | null;
};

/** The person's, by room. */
export interface DeletionMaterials {
  /** The room is being left, or ends. Adds to what was kept when they had been there before. */
  keep(material: DeletionMaterial): void;
  of(roomId: string): DeletionMaterial | null;
  readonly rooms: readonly string[];
  /** Only once nothing is left that it could delete. */
  remove(roomId: string): void;
}
