import type { Attempt } from '../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import {
  type GroupAdmission,
  InvitationNotFoundError,
  requestPersistentRoomAdmission,
} from '../../../../lib/room/invitations/group-admission.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import type { LookupRelays } from './lookup-relays.ts';

type GroupLink = {
  readonly invitation: RoomInvitation;
  /** Those that the link names, or else the person's own. */
  readonly relays: readonly string[];
  /** Speaks to them, and stays open. */
  readonly transport: Transport;
};

type Needs = {
  readonly openPool: (relays: readonly string[]) => Transport;
  readonly lookup: Pick<LookupRelays, 'after'>;
  readonly clock: Clock;
  /** Tells the person what they are waiting for. */
  readonly say: (progress: string) => void;
};

export type FoundInvitation = {
  readonly admission: GroupAdmission;
  /** Relays beyond the link's own that had it. */
  readonly furtherRelays: readonly string[];
};

/** Opens the room of a group link, also while no member is online. */
export async function fetchGroupInvitation(
  attempt: Attempt,
  { invitation, relays, transport }: GroupLink,
  { openPool, lookup, clock, say }: Needs,
): Promise<FoundInvitation> {
  const ask = (pool: Pick<Transport, 'subscribe'>) =>
    attempt.step(() => requestPersistentRoomAdmission(invitation, { transport: pool, clock }));
  try {
    return { admission: await ask(transport), furtherRelays: [] };
  } catch (error) {
    if (!(error instanceof InvitationNotFoundError)) throw error;
    const further = lookup.after(relays);
    if (further.length === 0) throw error;

    console.info(`Room link: its relays do not have the invitation; asking ${further.length} more.`);
    say('Looking further for this room’s invitation…');
    const pool = openPool(further);
    const holders = new Set<string>();
    const subscribe: Transport['subscribe'] = (filters, onEvent, ...more) => {
      const take = (event: NostrEvent, source?: string) => {
        if (source) holders.add(source);
        onEvent(event);
      };
      return pool.subscribe(filters, take, ...more);
    };
    try {
      return { admission: await ask({ subscribe }), furtherRelays: [...holders] };
    } finally {
      pool.close();
    }
  }
}
