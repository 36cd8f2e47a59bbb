import type { OperationOf } from '../../chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../chat/logo-image.ts';
import { isSignedBy } from '../../chat/signed-statements.ts';
import type { Cleared } from '../../deletion/leftovers.ts';
import { type DeletionPool, sweepOwnEvents } from '../../deletion/sweep-own-events.ts';
import type { Clock } from '../../flow/clock.ts';
import { guardCalls } from '../../flow/listeners.ts';
import type { EventSigner } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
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
  /** The agent closes what it has opened. */
  openTransport(relays: readonly string[]): RoomTransport;
  /** The program's own relays, beside those of the room. */
  readonly relays?: readonly string[] | undefined;
  readonly clock: Clock;
  /** From 0 to below 1. */
  readonly random: () => number;
  readonly name: string;
  /** As whom it is in the room. Without it, as somebody new. */
  readonly identity?: EventSigner | undefined;
  /** The device's own key for that room. Without it, a new one. */
  deviceKeyFor?(roomId: string): Uint8Array;
  /** What it has sent last in that room, if it is a quiet one. Without this, it enters none of them. */
  postingIn?(roomId: string): QuietPosting;
  /** Null for a program by which a person speaks. */
  readonly agent?: AgentSelf | null | undefined;
  /** Whoever comes by the same link gets in, without a question to anybody. */
  readonly letsGuestsIn?: boolean | undefined;
  readonly on?: JoinedRoomEvents | undefined;
};

export type RoomTransport = Transport &
  DeletionPool & {
    /** For a room that gets other relays. */
    setRelays?(relays: readonly string[]): void;
  };

/** Once it was removed, or the room is over, the agent leaves by itself. */
export type JoinedRoomEvents = TalkEvents &
  Pick<SessionEvents, 'epoch' | 'waiting' | 'removed' | 'closed'> & {
    /** The time of a room that destroys itself is over. */
    readonly ended?: (() => void) | undefined;
  };

/** A program in a room that somebody else keeps. */
export type JoinedRoom = Pick<AgentTalk, 'sendControl' | 'requestApproval' | 'mayHear'> & {
  readonly session: RoomSession;
  /** What the room's keeper says of it, where a program keeps it. */
  readonly keeper: Pick<KeeperLists, 'channels' | 'admins' | 'keeper' | 'onChange'>;
  /** Whole seconds. */
  readonly endsAt: number | null;
  /** The room destroys itself then. */
  readonly destructs: boolean;
  /** May be called twice. */
  leave(): Promise<void>;
  /** Leaves, and has the room’s relays delete what this device has written there. */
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
  /** Calls the entry off. */
  readonly signal?: AbortSignal | undefined;
};

/** The same for a room that has been opened already. */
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
        // under a later key they may be somebody who was removed and comes back under another name
        if (guest && session.epoch === 0) session.letIn(guest);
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
  // whoever keeps the room says its lists again, and others what they offer
  talk.sendControl({ op: 'catalogue?' }).catch(warn);

  const { sendControl, requestApproval, mayHear } = talk;
  const end = { endsAt: endsAt ?? null, destructs: destruct === true };
  return { session, keeper, ...end, sendControl, requestApproval, mayHear, leave, deleteOwnEvents };
}

const warn = (error: unknown): void => console.warn('room agent:', error);
