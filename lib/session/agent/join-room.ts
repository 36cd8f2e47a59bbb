import type { OperationOf } from '../../chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../chat/logo-image.ts';
import { isSignedBy } from '../../chat/signed-statements.ts';
import type { Cleared } from '../../deletion/leftovers.ts';
import { type DeletionPool, sweepOwnEvents } from '../../deletion/sweep-own-events.ts';
import type { Clock, Seconds } from '../../flow/clock.ts';
import { guardCalls } from '../../flow/listeners.ts';
import type { EventSigner } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
import { isSecretEnough } from '../../room/epochs/refusal.ts';
import { admissionCancelled } from '../../room/errors.ts';
import { hostRoomInvitation } from '../../room/invitations/invitation-host.ts';
import { deriveRoom } from '../../room/room-keys.ts';
import type { AgentSelf } from '../agent-self.ts';
import { createRoomSession, type RoomSession } from '../room-session.ts';
import type { SessionEvents } from '../session-options.ts';
import { type AgentTalk, createAgentTalk, type TalkEvents } from './agent-talk.ts';
import { atRoomEnd } from './at-room-end.ts';
import { followKeeperLists, type KeeperLists } from './keeper-lists.ts';
import { type OpenedRoom, openRoomLink, relaysToUse } from './open-room-link.ts';
import { openQuietLine, type QuietPosting } from './quiet-line.ts';
import { readControl } from './read-control.ts';

export type JoinRoomNeeds = {
  readonly link: string;
  /** The agent closes the transports that it has opened. */
  openTransport(relays: readonly string[]): RoomTransport;
  /** The program's own relays, in addition to those of the room. */
  readonly relays?: readonly string[] | undefined;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  readonly random: () => number;
  readonly name: string;
  /** The participant as whom the agent is in the room. Without it, the agent gets a new identity. */
  readonly identity?: EventSigner | undefined;
  /** The device's own key for that room. Without it, a new one is made. */
  deviceKeyFor?(roomId: string): Uint8Array;
  /** The program's last wraps in that room, if it is a quiet one. Without this, the program enters no quiet room. */
  postingIn?(roomId: string): QuietPosting;
  /** Null for a program through which a person speaks. */
  readonly agent?: AgentSelf | null | undefined;
  /** The program admits people who come by the same link, without asking anybody. */
  readonly letsGuestsIn?: boolean | undefined;
  readonly on?: JoinedRoomEvents | undefined;
};

export type RoomTransport = Transport &
  DeletionPool & {
    /** For a room that gets other relays. */
    setRelays?(relays: readonly string[]): void;
  };

/** When the agent was removed, or the room is over, the agent leaves by itself. */
export type JoinedRoomEvents = TalkEvents &
  Pick<SessionEvents, 'epoch' | 'waiting' | 'removed' | 'closed'> & {
    /** The time of a room that destroys itself is over. */
    readonly ended?: (() => void) | undefined;
  };

/** A program in a room that another program or person keeps. */
export type JoinedRoom = Pick<AgentTalk, 'sendControl' | 'requestApproval' | 'mayHear'> & {
  readonly session: RoomSession;
  /** The lists of the room's keeper, if that is a program. */
  readonly keeper: Pick<KeeperLists, 'channels' | 'admins' | 'keeper' | 'onChange'>;
  readonly endsAt: Seconds | null;
  /** The room destroys itself at its end. */
  readonly destructs: boolean;
  /** May be called twice. */
  leave(): Promise<void>;
  /** Leaves, and asks the room’s relays to delete the events that this device has written there. */
  deleteOwnEvents(options?: { readonly timeoutMs?: number }): Promise<Cleared>;
};

/** Brings a program into the room of a link. Rejects with a sentence when it cannot enter. */
export async function joinRoomAgent(needs: JoinRoomNeeds): Promise<JoinedRoom> {
  const { clock, name, openTransport, relays: ownRelays = [] } = needs;
  const identity = needs.identity ?? localIdentity(generateDeviceKeys().secretKey);
  const entersQuiet = needs.postingIn !== undefined;
  const opened = await openRoomLink(needs.link, { clock, name, identity, ownRelays, openTransport, entersQuiet });
  return enterRoom(opened, { ...needs, identity });
}

type EnterRoomNeeds = Omit<JoinRoomNeeds, 'link' | 'identity'> & {
  readonly identity: EventSigner;
  /** Cancels the entry. */
  readonly signal?: AbortSignal | undefined;
};

/** Brings a program into a room whose link has already been opened. */
export async function enterRoom(opened: OpenedRoom, needs: EnterRoomNeeds): Promise<JoinedRoom> {
  const { clock, random, name, identity, openTransport, relays: ownRelays = [], agent = {}, signal } = needs;
  const on = guardCalls(needs.on ?? {}, 'room agent');
  const { room, destruct } = opened;
  const { authority = null, endsAt } = room;
  const { roomId } = deriveRoom(room.secret);
  const deviceSk = needs.deviceKeyFor?.(roomId) ?? generateDeviceKeys().secretKey;
  let relays = relaysToUse(opened.relays, ownRelays);
  let relaysVersion = -1;
  let leaving: Promise<void> | null = null;
  const endings: (() => void)[] = [];

  const pool = openTransport(relays);
  const quiet = openQuiet();
  const transport = quiet ?? pool;
  const session = createRoomSession({
    room,
    device: { transport, clock, random, deviceSk },
    person: { name, identity, agent: agent ?? undefined },
    on: {
      epoch: on.epoch,
      waiting: on.waiting,
      removed: (exit) => leaveAfter(() => on.removed?.(exit)),
      closed: (exit) => leaveAfter(() => on.closed?.(exit)),
    },
  });
  const keeper = followKeeperLists({ session, authority });
  const talk = createAgentTalk({
    session,
    clock,
    authority,
    owner: agent?.owner,
    isQuiet: quiet !== null,
    admins: () => keeper.admins,
    on,
  });

  function openQuiet(): Transport | null {
    const { policy } = room;
    const posting = policy?.quiet ? needs.postingIn?.(roomId) : undefined;
    if (!policy || !posting) return null;
    const isOwnDevice = (device: string) => session.isOwnDevice(device);
    return openQuietLine(pool, { policy, participant: identity.pubkey, posting, clock, random, isOwnDevice });
  }

  function takeRelays(list: OperationOf<'relays'>): void {
    if (authority === null || list.version <= relaysVersion || !isSignedBy(authority, list, roomId)) return;
    relaysVersion = list.version;
    const next = relaysToUse([...opened.relays, ...list.relays], ownRelays);
    if (next.join() === relays.join()) return;
    relays = next;
    pool.setRelays?.(next);
  }

  function letGuestsIn({ invitation, delegate }: NonNullable<OpenedRoom['guests']>): () => void {
    const host = hostRoomInvitation({
      transport,
      clock,
      invitation,
      responderSk: delegate.delegateSk,
      delegation: delegate.chain,
      roomSecret: room.secret,
      policy: room.policy,
      epoch: () => session.epoch,
      admit: async ({ verifiedParticipant: guest }) => !guest || !session.isRemoved(guest),
      onGrantPublished({ verifiedParticipant: guest }) {
        if (guest && isSecretEnough(session.removed)) session.letIn(guest);
      },
    });
    return host.close;
  }

  function leave(): Promise<void> {
    leaving ??= (async () => {
      for (const end of endings) end();
      talk.close();
      try {
        await session.leave();
      } finally {
        transport.close();
      }
    })();
    return leaving;
  }

  async function deleteOwnEvents({ timeoutMs }: { readonly timeoutMs?: number } = {}): Promise<Cleared> {
    await leave();
    const line = openTransport(relays);
    try {
      return await sweepOwnEvents({ pool: line, relays, keys: [{ sk: deviceSk }], clock, timeoutMs });
    } finally {
      line.close();
    }
  }

  function leaveAfter(tell: () => void): void {
    tell();
    leave().catch(warn);
  }

  const callOff = () => void leave().catch(warn);
  signal?.addEventListener('abort', callOff);
  try {
    if (signal?.aborted) throw admissionCancelled();
    await session.join();
    talk.listen();
    endings.push(
      readControl(session.channel(CONTROL_CHANNEL), (operation, said) => {
        if (operation.op === 'admins') keeper.readers.admins(operation, said);
        else if (operation.op === 'channels') keeper.readers.channels(operation, said);
        else if (operation.op === 'relays') takeRelays(operation);
      }),
    );
    if (needs.letsGuestsIn && opened.guests) endings.push(letGuestsIn(opened.guests));
  } catch (error) {
    await leave();
    throw error;
  } finally {
    signal?.removeEventListener('abort', callOff);
  }
  if (destruct && endsAt !== undefined) {
    endings.push(atRoomEnd(clock, endsAt, () => leaveAfter(() => on.ended?.())));
  }
  // the keeper then repeats the room's lists, and other agents their offers
  talk.sendControl({ op: 'catalogue?' }).catch(warn);

  const { sendControl, requestApproval, mayHear } = talk;
  const end = { endsAt: endsAt ?? null, destructs: destruct === true };
  return { session, keeper, ...end, sendControl, requestApproval, mayHear, leave, deleteOwnEvents };
}

const warn = (error: unknown): void => console.warn('room agent:', error);
