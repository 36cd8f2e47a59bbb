import type { ArchivePort } from '../../../../lib/chat/archive-port.ts';
import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { Writer } from '../../../../lib/chat/conversation-writer.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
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
import { type Participant, peopleHere, secondsOnCall } from '../../../../lib/session/people-view.ts';
import type { RoomChannel } from '../../../../lib/session/room-channel.ts';
import type { BlockList, KnownRoom, SessionEvents } from '../../../../lib/session/session-options.ts';
import { createUnreadList, type UnreadMessage } from '../../conversation/unread.ts';
import type { ReadUpTo } from '../../records/late-messages.ts';
import { type AppearanceNeeds, followAppearance } from '../room-appearance.ts';

/**
 * A saved room as the room list sees it: nobody in the room is told that anybody looks. On the device that keeps the room, it
 * hands its key to members who missed a change, and repeats removals that were lost.
 */
export interface RoomWatch {
  readonly roomId: string;
  /** What its people call it now. Null while only the link names it. */
  readonly name: string | null;
  /** Null for none, undefined while this device does not know. */
  readonly logo: StillImage | null | undefined;
  /** Begins at `since`. Null in a quiet room, whose messages never were on relays. */
  readonly chat: ConversationLog | null;
  /** What is no conversation, such as the room's tasks. The same name gives the same channel. */
  dataChannel(name: string): RoomChannel;
  /** Everybody who is there now. The same array until something changes. */
  present(): readonly Participant[];
  /** How long others have been on the call, by their own clocks. */
  secondsOn(callId: string): number;
  /** Nobody knows who is there otherwise. */
  readonly connected: boolean;
  /** What came since the person read here last. */
  unread(read: ReadUpTo): readonly UnreadMessage[];
  /** Who keeps the room has let them in. */
  letIn(participant: string): void;
  isRemoved(participant: string): boolean;
  /** How many times the room's key has changed. */
  readonly epoch: number;
  /** Notices who went without a word. To be called every few seconds, for all watches together: none wakes up by itself. */
  sweep(): void;
  /** May be called twice. */
  close(): void;
}

export type RoomWatchNeeds = Omit<AppearanceNeeds, 'onChange'> & {
  readonly room: KnownRoom;
  /** As others in the room know it. Null for a room in which this device never was: its keys are not followed then. */
  readonly device: WatchingDevice | null;
  readonly transport: Line;
  readonly archive: ArchivePort;
  readonly blocked?: BlockList | undefined;
  /** Only where this device keeps the room. */
  readonly keeper?: WatchingKeeper | undefined;
  /** Whose list it is. */
  readonly participant: string;
  readonly guest?: string | null;
  readonly selfName: string | null;
  /** Nothing older is asked for. Whole seconds, 0 for never. */
  readonly since: number;
  readonly on: WatchEvents;
};

export type WatchEvents = Pick<SessionEvents, 'epoch' | 'removed' | 'closed'> & {
  /** There may be something else to show. */
  readonly change: () => void;
  /** The room has moved to a key that this device does not hold. */
  readonly unreachable?: (() => void) | undefined;
};

export type WatchingDevice = {
  readonly deviceSk: Uint8Array;
  readonly sealSks: () => readonly Uint8Array[];
  /** With a valid one, the watch can confirm what has arrived: `chat.receipts`. */
  readonly credential: NostrEvent | null;
};

export function createRoomWatch(needs: RoomWatchNeeds): RoomWatch {
  const { room, device, clock, random, archive, blocked, participant, kept, since } = needs;
  const { policy } = room;
  const { roomId } = deriveRoom(room.secret);
  const life = new AbortController();
  const on = guardCalls(needs.on, 'room watch');
  const line = bundleSubscriptions(needs.transport);
  const directory = needs.keeper && createCredentialDirectory(clock);
  let present: readonly Participant[] = [];

  const followed = followRoom(
    { roomId, clock, signal: life.signal },
    {
      room,
      participant,
      device,
      archive,
      blocked,
      on,
      transport: line,
      since,
      presence: { onChange: presenceChanged, directory },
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
          participant,
          line,
          directory,
          clock,
          random,
          signal: life.signal,
        })
      : null;

  const writer = device?.credential ? { credential: device.credential, deviceSk: device.deviceSk } : undefined;
  /** Most rooms have nothing to confirm, and this check takes longer than all else that opens a watch. */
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
    // before that, somebody who was removed may seem to have had the last word
    if (followed.standing !== 'unknown') appearance.keep();
    on.change();
  }

  function presenceChanged(): void {
    const now = peopleHere(followed.devices.present());
    // most say only that they are still there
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
