import type { Attempt } from '../../../../lib/flow/attempt.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { cleanRelayUrls } from '../../../../lib/nostr/relay-url.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { parseRoomLink, type RoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import {
  type InvitationOwner,
  invitationOwner,
  type KeptAdmission,
  keepAdmission,
  keptAdmission,
} from '../../room-records/kept-admissions.ts';
import { endSavedRoom, rememberRoom } from '../../room-records/saved-rooms.ts';
import type { RoomAccess } from '../state/room-context.ts';
import { fetchGroupInvitation } from './group-invitation.ts';

export type LoadLinkNeeds = {
  readonly store: KeyValueStore;
  readonly clock: Clock;
  /** The servers of the program, where invitations are looked for when the link's own relays have lost them. */
  readonly defaultRelays: readonly string[];
  openPool(relays: readonly string[]): Transport;
  /** Tells the person what they are waiting for. */
  say(progress: string): void;
};

type Admission = KeptAdmission & Partial<Pick<InvitationOwner, 'inviterSk'>> & { readonly relays?: readonly string[] };

/**
 * Gives the room that a link leads to, and remembers it on this device. Whoever was in the room before needs no answer from
 * anybody for it.
 */
export function createLoadLink(needs: LoadLinkNeeds) {
  const { store, clock } = needs;

  async function admissionOf(attempt: Attempt, link: RoomLink): Promise<Admission> {
    const { invitation } = link;
    if (!invitation) return { roomSecret: link.secret };
    const known =
      invitationOwner(store, invitation, nowSeconds(clock)) ?? keptAdmission(store, deriveInvitationId(invitation));
    return known ?? (await askRelays(attempt, link, invitation));
  }

  async function askRelays(attempt: Attempt, link: RoomLink, invitation: RoomInvitation): Promise<Admission> {
    if (!invitation.persistent) throw new Error(NEEDS_SOMEBODY);
    const relays = link.relays.length ? link.relays : needs.defaultRelays;
    const transport = needs.openPool(relays);
    try {
      const found = await fetchGroupInvitation(attempt, { invitation, relays, transport }, needs);
      const { secret, endsAt, destruct, relays: signed } = found.admission;
      const admission = { roomSecret: secret, ends: endsAt ?? undefined, destruct: destruct || undefined };
      keepAdmission(store, deriveInvitationId(invitation), admission, nowSeconds(clock));
      // the room is where its invitation was found, unless that says otherwise
      return { ...admission, relays: signed ?? (found.furtherRelays.length ? found.furtherRelays : relays) };
    } finally {
      transport.close();
    }
  }

  return async (attempt: Attempt, address: string): Promise<RoomAccess> => {
    const written = parseRoomLink(address);
    const link = { ...written, relays: cleanRelayUrls(written.relays) };
    if (link.pairingCode)
      throw new Error('This link adds a device of yours to a room, which this version cannot do yet.');
    const { roomSecret, ends, destruct, inviterSk, relays } = await admissionOf(attempt, link);
    const { roomId } = deriveRoom(roomSecret);
    const endsAt = ends ?? null;
    const now = nowSeconds(clock);
    const saved = rememberRoom(store, { roomId, link: address, openedAt: now, endsAt, destruct: destruct ?? false });
    if (endsAt !== null && endsAt <= now) {
      endSavedRoom(store, roomId, endsAt);
      throw new Error(`This conference room ended on ${formatEnd(endsAt)}.`);
    }
    return {
      roomId,
      secret: roomSecret,
      invitation: link.invitation,
      inviterSk: inviterSk ?? null,
      policy: link.policy,
      relays: relays ?? link.relays,
      iceUrls: link.iceUrls,
      name: saved.name ?? null,
      endsAt,
      destruct: destruct ?? false,
      startedHere: inviterSk !== undefined,
    };
  };
}

const NEEDS_SOMEBODY =
  'Somebody in the room has to let you in with this link, which this version cannot ask for yet. Ask for a group link instead.';

/** Such as "Sat, 3 Feb, 14:05". */
const formatEnd = (seconds: number): string =>
  new Date(seconds * 1000).toLocaleString('en-GB', {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
  });
