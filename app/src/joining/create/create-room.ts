import { wipe } from '../../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { encodeShareFragment } from '../../open/share-fragment.ts';
import { writeInvitationOwner } from '../../records/kept-admissions.ts';
import { forgetSavedRoom, rememberRoom, setRoomKept } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { RelayScope } from '../../relays/relay-choices.ts';
import type { RelayConnections } from '../../relays/relay-connections.ts';
import { setAsks } from '../letting-in/knock-setting.ts';
import { publishGroupInvitation } from '../link/publish-group-invitation.ts';

export type CreateRoomNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly relays: Pick<RelayConnections, 'choices'> & {
    pool(scope: RelayScope, hints: readonly string[]): Transport;
  };
  /** As whom the person makes rooms. */
  participant(): string;
  /** What stands before the "#" of a link. */
  readonly base: string;
  /** The servers that tell its calls where devices are. Without any, each device uses its own. */
  readonly stunServers?: () => readonly string[];
};

export type NewRoom = {
  readonly name: string;
  /** Its maker lets each person in. */
  readonly asks: boolean;
  /** Null for a room without an end. One that asks has none. */
  readonly lifetime: Seconds | null;
  /** Then its people delete it. */
  readonly destruct?: boolean;
  /** The rules and relays of a private chat. Its link has no name: to each of the two it is called like the other one. */
  readonly chat?: { readonly policy: RoomPolicy; readonly relays: readonly string[] };
};

export type CreatedRoom = { readonly access: RoomAccess; readonly link: string };

/**
 * Makes a room. Its link works also while none of its members is online, unless its maker wants to be asked. Until its
 * invitation is out, nothing shows the room; when that fails or is called off, nothing of it stays on this device.
 */
export function createRoomFlow(needs: CreateRoomNeeds) {
  const { store, clock, relays, participant, base, stunServers = () => [] } = needs;

  return async (
    { name, asks, lifetime, destruct = false, chat }: NewRoom,
    signal?: AbortSignal,
  ): Promise<CreatedRoom> => {
    const secret = generateRoomSecret();
    const { invitation, inviterSk } = createRoomInvitation(!asks);
    const { roomId } = deriveRoom(secret);
    const scope = `room:${roomId}`;
    const now = nowSeconds(clock);
    const endsAt = lifetime === null ? null : now + lifetime;
    // all members must be able to do both where the room meets
    const shared =
      chat?.relays ??
      relays.choices
        .effective('default')
        .filter(({ read, write }) => read && write)
        .map(({ url }) => url);
    const access: RoomAccess = {
      roomId,
      secret,
      authority: invitation.inviter,
      invitation,
      inviterSk,
      policy: chat?.policy ?? null,
      relays: shared,
      iceUrls: stunServers(),
      name: chat ? null : sanitiseDisplayName(name),
      endsAt,
      destruct,
      startedHere: true,
    };
    const link = `${base}#${encodeShareFragment(access)}`;
    // asked for as the room itself will: it finds the relays connected
    const transport = relays.pool(scope, shared);
    try {
      // before the invitation is out: without this record its link could never be served, renewed or ended
      const admission = { roomSecret: secret, ends: endsAt ?? undefined, destruct: destruct || undefined };
      writeInvitationOwner(store, invitation, { ...admission, inviterSk }, now);
      setAsks(store, roomId, asks);
      if (!asks) {
        const parts = { invitation, inviterSk, secret, relays: shared, endsAt, destruct };
        await publishGroupInvitation(parts, { transport, clock });
      }
      signal?.throwIfAborted();
      relays.choices.inheritDefaults(scope);
      relays.choices.setRoomRelays(roomId, { fixed: shared, signed: true });
      const madeBy = [participant()] as const;
      rememberRoom(store, { roomId, link, name, openedAt: now, startsAt: now, endsAt, destruct, madeBy });
      setRoomKept(store, roomId, true);
      return { access, link };
    } catch (error) {
      forgetSavedRoom(store, roomId);
      wipe(secret);
      wipe(inviterSk);
      throw error;
    } finally {
      transport.close();
    }
  };
}
