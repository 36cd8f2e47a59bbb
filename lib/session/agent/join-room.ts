import type { OperationOf } from '../../chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../chat/logo-image.ts';
import { isSignedBy } from '../../chat/signed-statements.ts';
import type { Clock } from '../../flow/clock.ts';
import { guardCalls } from '../../flow/listeners.ts';
import type { EventSigner } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
import { hostRoomInvitation } from '../../room/invitations/invitation-host.ts';
import { deriveRoom } from '../../room/room-keys.ts';
import type { AgentSelf } from '../agent-self.ts';
import { createRoomSession, type RoomSession } from '../room-session.ts';
import type { SessionEvents } from '../session-options.ts';
import { type AgentTalk, createAgentTalk, type TalkEvents } from './agent-talk.ts';
import { atRoomEnd } from './at-room-end.ts';
import { followKeeperLists, type KeeperLists } from './keeper-lists.ts';
import { type OpenedRoom, openRoomLink, relaysToUse } from './open-room-link.ts';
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
  /** Null for a program by which a person speaks. */
  readonly agent?: AgentSelf | null | undefined;
  /** Whoever comes by the same link gets in, without a question to anybody. */
  readonly letsGuestsIn?: boolean | undefined;
  readonly on?: JoinedRoomEvents | undefined;
};

export type RoomTransport = Transport & {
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
};

/** Brings a program into the room of a link. Rejects with a sentence when it cannot enter. */
export async function joinRoomAgent(needs: JoinRoomNeeds): Promise<JoinedRoom> {
  const { clock, random, name, openTransport, relays: ownRelays = [], agent = {} } = needs;
  const on = guardCalls(needs.on ?? {}, 'room agent');
  const identity = needs.identity ?? localIdentity(generateDeviceKeys().secretKey);
  const opened = await openRoomLink(needs.link, { clock, name, identity, ownRelays, openTransport });
  const { room, destruct } = opened;
  const { authority = null, endsAt } = room;
  const { roomId } = deriveRoom(room.secret);
  const deviceSk = needs.deviceKeyFor?.(roomId) ?? generateDeviceKeys().secretKey;
  let relays = relaysToUse(opened.relays, ownRelays);
  let relaysVersion = -1;
  let leaving: Promise<void> | null = null;
  const endings: (() => void)[] = [];

  const transport = openTransport(relays);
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
  const talk = createAgentTalk({ session, clock, authority, owner: agent?.owner, admins: () => keeper.admins, on });

  function takeRelays(list: OperationOf<'relays'>): void {
    if (authority === null || list.version <= relaysVersion || !isSignedBy(authority, list, roomId)) return;
    relaysVersion = list.version;
    const next = relaysToUse([...opened.relays, ...list.relays], ownRelays);
    if (next.join() === relays.join()) return;
    relays = next;
    transport.setRelays?.(next);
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

  function leaveAfter(tell: () => void): void {
    tell();
    leave().catch(warn);
  }

  try {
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
  }
  if (destruct && endsAt !== undefined) {
    endings.push(atRoomEnd(clock, endsAt, () => leaveAfter(() => on.ended?.())));
  }
  // whoever keeps the room says its lists again, and others what they offer
  talk.sendControl({ op: 'catalogue?' }).catch(warn);

  const { sendControl, requestApproval, mayHear } = talk;
  const end = { endsAt: endsAt ?? null, destructs: destruct === true };
  return { session, keeper, ...end, sendControl, requestApproval, mayHear, leave };
}

const warn = (error: unknown): void => console.warn('room agent:', error);
