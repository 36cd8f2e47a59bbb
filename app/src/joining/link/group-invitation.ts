import type { Attempt } from '../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { normalizeRelayUrl } from '../../../../lib/nostr/relay-url.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import {
  type GroupAdmission,
  InvitationNotFoundError,
  requestPersistentRoomAdmission,
} from '../../../../lib/room/invitations/group-admission.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';

type GroupLink = {
  readonly invitation: RoomInvitation;
  /** Those that the link names. */
  readonly relays: readonly string[];
  /** Speaks to them, and stays open. */
  readonly transport: Transport;
};

type Needs = {
  readonly openPool: (relays: readonly string[]) => Transport;
  /** Where to look when the link's relays have lost the invitation. */
  readonly defaultRelays: readonly string[];
  readonly clock: Clock;
  /** Tells the person what they are waiting for. */
  readonly say: (progress: string) => void;
};

export type FoundInvitation = {
  readonly admission: GroupAdmission;
  /** Relays beyond the link's own that had to be asked. */
  readonly furtherRelays: readonly string[];
};

/** Opens the room of a group link, whoever is online. */
export async function fetchGroupInvitation(
  attempt: Attempt,
  { invitation, relays, transport }: GroupLink,
  { openPool, defaultRelays, clock, say }: Needs,
): Promise<FoundInvitation> {
  const ask = (pool: Transport) =>
    attempt.step(() => requestPersistentRoomAdmission(invitation, { transport: pool, clock }));
  try {
    return { admission: await ask(transport), furtherRelays: [] };
  } catch (error) {
    if (!(error instanceof InvitationNotFoundError)) throw error;
    const asked = new Set(relays.map(normalizeRelayUrl));
    const furtherRelays = defaultRelays.filter((relay) => !asked.has(normalizeRelayUrl(relay)));
    if (furtherRelays.length === 0) throw error;

    console.info(`Room link: its relays do not have the invitation; asking ${furtherRelays.length} more.`);
    say('Looking further for this room’s invitation…');
    const pool = openPool(furtherRelays);
    try {
      return { admission: await ask(pool), furtherRelays };
    } finally {
      pool.close();
    }
  }
}
