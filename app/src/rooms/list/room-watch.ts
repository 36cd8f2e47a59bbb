import type { ArchivePort } from '../../../../lib/chat/archive-port.ts';
import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { Writer } from '../../../../lib/chat/conversation-writer.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { guardCalls } from '../../../../lib/flow/listeners.ts';
import { bundleSubscriptions, type Line } from '../../../../lib/nostr/bundled-subscriptions.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { offlineTransport } from '../../../../lib/nostr/offline-transport.ts';
import { isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import { credentialExpiry, verifyDeviceCredential } from '../../../../lib/room/credentials/device-credential.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { createCredentialDirectory } from '../../../../lib/session/credential-directory.ts';
import { followRoom } from '../../../../lib/session/follow-room.ts';
import { keepWatchedRoom, type WatchingKeeper } from '../../../../lib/session/keeper/keep-watched-room.ts';
import { type NamedPerson, type Participant, peopleHere, secondsOnCall } from '../../../../lib/session/people-view.ts';
import type { RoomChannel } from '../../../../lib/session/room-channel.ts';
import type { DeviceKeys } from '../../../../lib/session/seal-secrets.ts';
import type { BlockList, KnownRoom, SessionEvents } from '../../../../lib/session/session-options.ts';
import { createUnreadList, type UnreadMessage } from '../../conversation/unread.ts';
import type { ReadUpTo } from '../../records/late-messages.ts';
import { type AppearanceNeeds, followAppearance } from '../room-appearance.ts';

/**
 * A saved room as the room list sees it: its members do not hear that this device looks. A device that keeps the room hands its
 * key to members who missed a change, and repeats removals that were lost.
 */
export interface RoomWatch {
  readonly roomId: string;
  /** The name that its people gave the room. Null while only the link names it. */
  readonly name: string | null;
  /** The room's logo. Null for none, undefined while this device does not know. */
  readonly logo: StillImage | null | undefined;
  /** The room's own conversation, from `since` on. Null in a quiet room, whose messages never were on relays. */
  readonly chat: ConversationLog | null;
  /** A channel for data that is no conversation, such as the room's tasks. The same name gives the same channel. */
  dataChannel(name: string): RoomChannel;
  /** All members who are there now. The same array until something changes. */
  present(): readonly Participant[];
  /** How long others have been on the call, by their own clocks. */
  secondsOn(callId: string): number;
  /** Whether a relay is connected. Without one, this device cannot tell who is there. */
  readonly connected: boolean;
  /** The messages that came since the person read here last. */
  unread(read: ReadUpTo): readonly UnreadMessage[];
  /** Notes that the keeper has let this member in. */
  letIn(participant: string): void;
  isRemoved(participant: string): boolean;
  /** The people who were removed. */
  readonly removed: ReadonlySet<string>;
  /** The keeper's account knows that these people were removed. Where the room has not told it, this device lacks its present key. */
  missedRemovals(people: readonly string[]): void;
  /** The people who were there earlier, too, with the names that they gave. The same array until it changes. */
  seenPeople(): readonly NamedPerson[];
  /** How many times the room's key has changed. */
  readonly epoch: number;
  /**
   * Notices members who went without a word. To be called every few seconds, for all watches together: none wakes up by itself.
   */
  sweep(): void;
  /** Ends the watch. May be called twice. */
  close(): void;
}

export type RoomWatchNeeds = Omit<AppearanceNeeds, 'onChange'> & {
  readonly room: KnownRoom;
  /** This device as others in the room know it. Null for a room in which it never was: only its keeper’s list follows the keys then. */
  readonly device: WatchingDevice | null;
  readonly transport: Line;
  readonly archive: ArchivePort;
  readonly blocked?: BlockList | undefined;
  /** The keys of the room's keeper, only on their own devices. */
  readonly keeper?: WatchingKeeper | undefined;
  /** The participant whose list it is. */
  readonly participant: string;
  /** As whom this device was in the room last, when that was another person of this computer. */
  readonly member?: string | undefined;
  readonly guest?: string | null;
  readonly selfName: string | null;
  /** The second from which on messages are asked for, 0 for all. */
  readonly since: Seconds;
  readonly on: WatchEvents;
};

export type WatchEvents = Pick<SessionEvents, 'epoch' | 'keyInUse' | 'people' | 'removed' | 'closed'> & {
  /** Called when there may be something else to show. */
  readonly change: () => void;
  /** Called when the room has moved to a key that this device does not hold. */
  readonly unreachable?: (() => void) | undefined;
};

export type WatchingDevice = Omit<DeviceKeys, 'authoritySk'> & {
  /** The device's pass for the room. With a valid one, the watch can confirm what has arrived: `chat.receipts`. */
  readonly credential: NostrEvent | null;
};

export function createRoomWatch(needs: RoomWatchNeeds): RoomWatch {
  const { room, device, clock, random, archive, blocked, participant, member = participant, kept, since } = needs;
  const { policy } = room;
  const { roomId } = deriveRoom(room.secret);
  const life = new AbortController();
  const on = guardCalls(needs.on, 'room watch');
  const line = bundleSubscriptions(needs.transport);
  const directory = needs.keeper && createCredentialDirectory(clock);
  const authoritySk = needs.keeper?.authoritySk;
  // each new key has a copy for the room's authority, which opens it also on a computer where the keeper never opened the room
  const keys = device ?? (authoritySk ? { deviceSk: authoritySk, sealSks: () => [] } : null);
  let present: readonly Participant[] = [];

  const followed = followRoom(
    { roomId, clock, signal: life.signal },
    {
      room,
      participant: member,
      device: keys && { ...keys, authoritySk },
      archive,
      blocked,
      on,
      transport: line,
      since,
      presence: { onChange: presenceChanged },
      directory,
      keepsRoom: needs.keeper !== undefined,
      onMoved() {
        keeper?.moved();
        changed();
      },
      onStanding(standing) {
        keeper?.serve(standing);
        if (standing === 'behind') on.unreachable?.();
        changed();
      },
    },
  );
  const keeper =
    needs.keeper && device && directory
      ? keepWatchedRoom(followed, {
          keeper: needs.keeper,
          room,
          device,
          participant: member,
          line,
          directory,
          clock,
          random,
          signal: life.signal,
        })
      : null;

  const writer = device?.credential ? { credential: device.credential, deviceSk: device.deviceSk } : undefined;
  /**
   * Whether the device's pass for the room is valid. Worked out only when it is first needed: that takes longer than all else
   * that opens a watch, and most rooms have nothing to confirm.
   */
  let isOwn: boolean | null = null;
  function canSend(): boolean {
    if (!writer || followed.standing !== 'current') return false;
    isOwn ??= isOwnPass(writer, needs, roomId);
    return isOwn && credentialExpiry(writer.credential) > nowSeconds(clock);
  }
  const logs = followed.openLogs({ transport: policy?.quiet ? offlineTransport : line });
  const chat = policy?.quiet
    ? null
    : logs.open(undefined, { since: since || undefined, writer, canSend, silent: true });
  const listUnread = createUnreadList({ participant, guest: needs.guest, name: needs.selfName }, policy);
  const appearance = followAppearance(followed, {
    clock,
    random,
    kept,
    isPrivateChat: isPrivateChat(policy, participant),
    onChange: changed,
  });

  function changed(): void {
    if (life.signal.aborted) return;
    // before that, a removed member may seem to have had the last word
    if (followed.standing !== 'unknown') appearance.keep();
    on.change();
  }

  function presenceChanged(): void {
    const now = peopleHere(followed.devices.present());
    // most messages of presence say only that a member is still there
    if (JSON.stringify(now) === JSON.stringify(present)) return;
    present = now;
    changed();
  }

  chat?.onChange(changed);
  const stopHearing = line.onConnection?.(changed);
  followed.listen();
  followed.follow();

  return {
    roomId,
    get name() {
      return appearance.name;
    },
    get logo() {
      return appearance.logo;
    },
    chat,
    dataChannel: logs.dataChannel,
    present: () => present,
    secondsOn: (callId) => secondsOnCall(followed.devices.present(), callId),
    get connected() {
      return line.connected !== false;
    },
    unread: (read) => listUnread(chat?.messages() ?? [], present, read),
    letIn: followed.known.membership.letIn,
    isRemoved: followed.isRemoved,
    removed: followed.known.membership.removed,
    missedRemovals: (people) => followed.sync?.missedRemovals(people),
    seenPeople: followed.seenPeople,
    get epoch() {
      return followed.epoch;
    },
    sweep: followed.sweep,
    close() {
      life.abort();
      stopHearing?.();
      appearance.close();
      keeper?.close();
      followed.close();
    },
  };
}

function isOwnPass({ credential, deviceSk }: Writer, { participant, clock }: RoomWatchNeeds, roomId: string): boolean {
  const pass = verifyDeviceCredential(credential, { roomId, now: nowSeconds(clock) });
  return pass.ok && pass.participant === participant && pass.device === publicKeyOf(deviceSk);
}
