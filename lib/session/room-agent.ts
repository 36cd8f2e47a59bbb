import { CONTROL_CHANNEL } from '../chat/logo-image.ts';
import type { Statement } from '../chat/signed-statements.ts';
import type { Cleared } from '../deletion/leftovers.ts';
import { type DeletionPool, sweepOwnEvents } from '../deletion/sweep-own-events.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { guardCalls } from '../flow/listeners.ts';
import { createTurns } from '../flow/turns.ts';
import type { EventSigner } from '../nostr/event.ts';
import { cleanRelayUrls } from '../nostr/relay-url.ts';
import type { Transport } from '../nostr/transport.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import { canonicalAdmins, canonicalChannels } from '../room/access/signed-lists.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { ROOM_PAST_END_MESSAGE } from '../room/errors.ts';
import { encodePersistentInvitation } from '../room/invitations/group-invitation.ts';
import { roomInvitation } from '../room/invitations/invitation.ts';
import { KINDS } from '../room/kinds.ts';
import { encodeRoomLink } from '../room/links/room-link.ts';
import type { Forwarder } from '../room/wire/call-descriptor.ts';
import { type AgentTalk, createAgentTalk, type TalkEvents } from './agent/agent-talk.ts';
import { atRoomEnd } from './agent/at-room-end.ts';
import { checkQuiet, openQuietLine } from './agent/quiet-line.ts';
import type { AgentSelf } from './agent-self.ts';
import { createAskAbout } from './keeper/ask-about.ts';
import { endNotices, publishEndNotices } from './keeper/end-notices.ts';
import { checkForwarder, offerForwarders } from './keeper/forwarders.ts';
import { hearOrders } from './keeper/hear-orders.ts';
import { type KeeperState, newKeeperState } from './keeper/keeper-state.ts';
import { followCalendar } from './keeper/rotation.ts';
import { createRoomSession, type RoomSession } from './room-session.ts';
import type { RoomExit, SessionRoom } from './session-options.ts';

export type RoomAgentNeeds = {
  /** Without it, a new room is made. */
  readonly state?: KeeperState | undefined;
  /** Called with each change before the room learns of it. Only secrets that open new keys are used before this settles. */
  onState?(state: KeeperState): unknown;
  /** For a room whose link another program keeps. It also stores each rekey, and publishes it. */
  readonly commitRekey?: SessionRoom['commitRekey'];
  /** The caller closes it, after `leave`. In a quiet room, `leave` has closed it already. */
  readonly transport: Transport;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  readonly random: () => number;
  /** The participant as whom the agent is in the room. Without it, the agent has an identity of its own. */
  readonly identity?: EventSigner | undefined;
  readonly name: string;
  /** Without it, members see the program as a person. */
  readonly agent?: AgentSelf | undefined;
  readonly link: {
    /** The part of the link before the "#". */
    readonly base: string;
    readonly relays: readonly string[];
    readonly iceUrls?: readonly string[] | undefined;
    readonly policy?: RoomPolicy | undefined;
    readonly roomName?: string | undefined;
  };
  /** For a new room. */
  readonly ends?: { readonly at: number; readonly destruct: boolean } | undefined;
  /** People who may decide for the keeper: they remove members, list conversations, end the room, and answer its questions. */
  readonly admins?: readonly string[] | undefined;
  /** Without it, the key changes only when a member is removed. */
  readonly rekeyEverySeconds?: number | undefined;
  /** Servers that forward the media of the room's calls. */
  readonly forwarders?: readonly Forwarder[] | undefined;
  readonly on?: TalkEvents & {
    readonly closed?: ((exit: RoomExit) => void) | undefined;
    /** The time of a room that destroys itself is over. The agent leaves. */
    readonly ended?: (() => void) | undefined;
  };
};

/** A program that keeps a room by itself: it admits people and hands out the newest key without any person's help. */
export type RoomAgent = Pick<AgentTalk, 'sendControl' | 'requestApproval' | 'mayHear'> & {
  readonly session: RoomSession;
  /** The link by which people enter. */
  readonly url: string;
  readonly state: KeeperState;
  /** Makes these people the only admins from now on. */
  trust(admins: readonly string[]): void;
  /** Sets all conversations beside the room's own. */
  list(channels: readonly string[]): void;
  remove(participant: string, by?: string): Promise<void>;
  /**
   * Ends the room for everybody, and leaves. After a failure the room continues. The next run ends it, unless the caller tries
   * again.
   */
  closeRoom(by?: string, options?: { readonly destruct?: boolean }): Promise<void>;
  /** May be called twice. */
  leave(): Promise<void>;
  /** Leaves, and asks the room’s relays to delete the events that this device has written there, with those of its invitation. */
  deleteOwnEvents(pool: DeletionPool, options?: { readonly timeoutMs?: number }): Promise<Cleared>;
};

/** Only the newest is in use, but copies that were sealed before may still be on their way. */
const MOST_SEAL_KEYS = 8;

/** Makes a room, or continues to keep it. Rejects when the room is over, or cannot be entered. */
export async function createRoomAgent(needs: RoomAgentNeeds): Promise<RoomAgent> {
  const { clock, random, link, rekeyEverySeconds = 0, agent, commitRekey } = needs;
  const forwarders = (needs.forwarders ?? []).map(checkForwarder);
  const on = guardCalls(needs.on ?? {}, 'room agent');
  const startedAt = nowSeconds(clock);
  let state = needs.state ?? newKeeperState(startedAt, needs.ends?.at, needs.ends?.destruct ?? false);
  let admins = canonicalAdmins(needs.admins ?? []);
  let isOver = false;
  let leaving: Promise<void> | null = null;
  /** For what changes the room's key, which happens once at a time. */
  const inTurn = createTurns();
  let forwarding: ReturnType<typeof offerForwarders> | null = null;
  const endings: (() => void)[] = [];

  const { secret, inviterSk, endsAt } = state;
  const identity = needs.identity ?? localIdentity(state.personSk);
  checkQuiet(link.policy, identity.pubkey, true);
  if (endsAt !== undefined && endsAt <= startedAt) throw new Error(ROOM_PAST_END_MESSAGE);
  const invitation = roomInvitation(state.bearer, localIdentity(inviterSk).pubkey, state.persistent);
  const { iceUrls = [], policy, roomName = '' } = link;
  const relays = cleanRelayUrls(link.relays);
  const url = encodeRoomLink(link.base, { invitation, relays, iceUrls, policy: policy ?? null, name: roomName });
  const quiet = policy?.quiet ? openQuiet(policy) : null;
  const transport = quiet ?? needs.transport;
  const session = createRoomSession({
    room: {
      secret,
      authority: invitation.inviter,
      authoritySk: inviterSk,
      // a room that is about to end admits no more people
      invitation: state.closed || commitRekey ? undefined : invitation,
      commitRekey,
      policy,
      endsAt,
      epoch: state.kept,
    },
    device: { transport, clock, random, deviceSk: state.deviceSk },
    person: {
      name: needs.name,
      agent,
      identity,
      sealKeys: state.sealKeys,
      async retainCredential(_, sealSk) {
        await save({ sealKeys: [...state.sealKeys, sealSk.slice()].slice(-MOST_SEAL_KEYS) });
      },
    },
    on: {
      epoch(kept) {
        const isNew = kept.epoch !== (state.kept?.epoch ?? 0);
        const epochAt = isNew ? (session.leftAt(kept.epoch - 1) ?? nowSeconds(clock)) : state.epochAt;
        save({ kept, epochAt });
        announce();
        forwarding?.offer();
      },
      closed(exit) {
        isOver = true;
        save({ closed: true, destruct: state.destruct || exit.destruct === true });
        on.closed?.(exit);
      },
      unknownAsking: ({ participant }) => void askAbout(participant).catch(warn),
    },
  });
  const { participant: self } = session;
  const talk = createAgentTalk({
    session,
    clock,
    authority: invitation.inviter,
    owner: agent?.owner,
    isQuiet: quiet !== null,
    admins: () => admins,
    on,
  });
  const { sendControl, requestApproval, mayHear } = talk;
  const askAbout = createAskAbout({ clock, talk, canAsk: () => admins.length > 0 && isHere(), letIn });

  function openQuiet(policy: RoomPolicy): Transport {
    return openQuietLine(needs.transport, {
      policy,
      participant: identity.pubkey,
      posting: { kept: state.posting ?? null, keep: (posting) => save({ posting }) },
      clock,
      random,
      isOwnDevice: (device) => session.isOwnDevice(device),
    });
  }

  function save(change: Partial<KeeperState>): unknown {
    state = { ...state, ...change };
    return needs.onState?.(state);
  }

  const isHere = () => !leaving && !isOver;

  const tell = async (statement: Statement) => sendControl(session.sign(statement));

  /** Both lists are valid for one key of the room. */
  function announce(): void {
    if (!isHere()) return;
    const { epoch } = session;
    tell({ op: 'admins', host: self, admins, epoch }).catch(warn);
    tell({ op: 'channels', host: self, channels: state.channels, epoch }).catch(warn);
  }

  function list(channels: readonly string[]): void {
    const next = canonicalChannels(channels);
    if (next.join() === state.channels.join()) return;
    save({ channels: next });
    announce();
  }

  function letIn(participant: string): void {
    if (!isHere()) return;
    session.letIn(participant);
    const { kept } = state;
    if (kept) save({ kept: { ...kept, members: [...new Set([...kept.members, participant])].sort() } });
  }

  async function remove(participant: string, by?: string): Promise<void> {
    if (participant === self) throw new Error('the keeper cannot remove itself; close the room instead');
    await inTurn(async () => {
      if (!session.isRemoved(participant)) await session.rekey({ removed: [participant], by });
    });
  }

  async function closeRoom(by?: string, { destruct = false } = {}): Promise<void> {
    if (!isHere()) return;
    save({ closed: true, destruct: destruct || state.destruct });
    await inTurn(() => end(by));
    await leave();
  }

  async function end(by?: string): Promise<void> {
    const { destruct } = state;
    const { roomId } = session;
    const keys = { authoritySk: inviterSk, links: [{ invitation, inviterSk }] };
    const notices = endNotices(keys, { roomId, destruct, now: nowSeconds(clock), endsAt });
    try {
      await session.rekey({ closed: true, destruct, by });
    } catch (error) {
      // the room may have ended on an earlier run, or by another device of the keeper
      if (!isOver) throw error;
    }
    await publishEndNotices(notices, transport, clock);
  }

  function leave(): Promise<void> {
    leaving ??= (async () => {
      for (const stop of endings) stop();
      talk.close();
      await session.leave().finally(() => quiet?.close());
    })();
    return leaving;
  }

  async function deleteOwnEvents(
    pool: DeletionPool,
    { timeoutMs }: { readonly timeoutMs?: number } = {},
  ): Promise<Cleared> {
    await leave();
    const keys = [{ sk: state.deviceSk }, { sk: inviterSk, kinds: [KINDS.GROUP_INVITATION] }];
    return sweepOwnEvents({ pool, relays, keys, clock, timeoutMs });
  }

  /**
   * Every member knows that time. An announcement would reach nobody, and would destroy the room too early when this clock is
   * wrong.
   */
  function timeIsOver(): void {
    on.ended?.();
    leave().catch(warn);
  }

  try {
    // a room whose keys are not stored yet admits nobody
    save({});
    if (!state.closed && state.persistent && !commitRekey) {
      const parts = { invitation, inviterSk, secret, relays, endsAt: endsAt ?? null, destruct: state.destruct };
      await transport.publish(encodePersistentInvitation({ ...parts, now: startedAt }));
    }
    await session.join();
    if (state.closed) {
      await end();
      throw new Error('this room was closed; delete its state to make a new one');
    }
  } catch (error) {
    await leave();
    throw error;
  }
  endings.push(
    hearOrders({
      control: session.channel(CONTROL_CHANNEL),
      clock,
      self,
      isHere,
      mayDecide: (participant) => admins.includes(participant) && !session.isRemoved(participant),
      remove,
      closeRoom,
      openChannel(name, isOpen) {
        const others = state.channels.filter((each) => each !== name);
        list(isOpen ? [...others, name] : others);
      },
      announce,
    }),
  );
  talk.listen();
  // a new room has no other lists that would have to be replaced
  if (needs.state || admins.length > 0) announce();
  if (forwarders.length > 0) {
    forwarding = offerForwarders({ session, clock, forwarders });
    endings.push(forwarding.close);
  }
  if (state.destruct && endsAt !== undefined) endings.push(atRoomEnd(clock, endsAt, timeIsOver));
  if (rekeyEverySeconds > 0) {
    const calendar = followCalendar({
      session,
      clock,
      periodSeconds: rekeyEverySeconds,
      channels: () => state.channels,
      since: () => state.epochAt,
      rekey: () => inTurn(() => session.rekey({ scheduled: true })),
    });
    endings.push(calendar);
  }

  return {
    session,
    url,
    get state() {
      return state;
    },
    sendControl,
    trust(next) {
      admins = canonicalAdmins(next);
      announce();
    },
    list,
    requestApproval,
    mayHear,
    remove,
    closeRoom,
    leave,
    deleteOwnEvents,
  };
}

const warn = (error: unknown): void => console.warn('room agent:', error);
