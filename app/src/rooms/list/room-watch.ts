import type { ArchivePort } from '../../../../lib/chat/archive-port.ts';
import {
  type ConversationLog,
  type ConversationLogOptions,
  createConversationLog,
  type Writer,
} from '../../../../lib/chat/conversation-log.ts';
import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { bundleSubscriptions, type Line } from '../../../../lib/nostr/bundled-subscriptions.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { credentialExpiry, verifyDeviceCredential } from '../../../../lib/room/credentials/device-credential.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { createMembership } from '../../../../lib/session/membership.ts';
import { type Participant, peopleHere } from '../../../../lib/session/people-view.ts';
import { watchPresence } from '../../../../lib/session/presence-watch.ts';
import { createPresentDevices } from '../../../../lib/session/present-devices.ts';
import { tell } from '../../../../lib/session/session-context.ts';
import type { KeptEpoch, RoomExit } from '../../../../lib/session/session-options.ts';
import { createUnreadCount } from './unread.ts';
import { type AppearanceNeeds, watchAppearance } from './watch-appearance.ts';
import { watchKeys } from './watch-keys.ts';

/** A saved room as the room list sees it: nobody in the room is told that anybody looks. */
export interface RoomWatch {
  readonly roomId: string;
  /** What its people call it now. Null while only the link names it. */
  readonly name: string | null;
  /** Null for none, undefined while this device does not know. */
  readonly logo: StillImage | null | undefined;
  /** Begins with the message that was read last. Null in a quiet room, whose messages never were on relays. */
  readonly chat: ConversationLog | null;
  /** Everybody who is there now. The same array until something changes. */
  present(): readonly Participant[];
  /** What came since the person read here last. */
  unread(read: ReadUpTo): UnreadCounts;
  /** Notices who went without a word. To be called every few seconds, for all watches together: none wakes up by itself. */
  sweep(): void;
  /** May be called twice. */
  close(): void;
}

/** How far somebody has read, in whole seconds, with the ids that they have read of those of the very last one. */
export type ReadUpTo = { readonly readAt: number; readonly readIds: readonly string[] };

export type UnreadCounts = {
  readonly people: number;
  /** Only what programs said to the reader. */
  readonly agents: number;
};

export type RoomWatchNeeds = AppearanceNeeds & {
  readonly secret: Uint8Array;
  readonly policy?: RoomPolicy | undefined;
  readonly authority?: string | undefined;
  /** Whole seconds. */
  readonly endsAt?: number | undefined;
  /** What `onEpoch` gave last, here or to a session. */
  readonly epoch?: KeptEpoch | undefined;
  /** As others in the room know it. Null for a room in which this device never was: its keys are not followed then. */
  readonly device: WatchingDevice | null;
  readonly transport: Line;
  readonly archive: ArchivePort;
  /** Whose list it is. */
  readonly participant: string;
  readonly selfName: string | null;
  /** Nothing older is asked for. Whole seconds, 0 for never. */
  readonly readAt: number;
  onEpoch(kept: KeptEpoch): void;
  /** The room has moved to a key that this device does not hold. */
  onUnreachable(): void;
  onClosed(exit: RoomExit): void;
  onRemoved(exit: RoomExit): void;
};

export type WatchingDevice = {
  readonly deviceSk: Uint8Array;
  readonly sealSks: () => readonly Uint8Array[];
  /** With a valid one, the watch can confirm what has arrived: `chat.receipts`. */
  readonly credential: NostrEvent | null;
};

/** In the room, whoever only looks is nobody. */
const NOBODY = { participant: '', device: '' };
const SILENCE: Line = { publish: async () => {}, subscribe: () => () => {}, connected: false };

export function createRoomWatch(needs: RoomWatchNeeds): RoomWatch {
  const { policy, clock, archive, participant, readAt } = needs;
  const { roomId } = deriveRoom(needs.secret);
  const life = new AbortController();
  const context = { roomId, clock, signal: life.signal };
  // a hundred rooms are watched at once: nothing in them wakes up by itself
  const timeless = { nowMs: () => clock.nowMs(), later: () => () => {} };
  const line = bundleSubscriptions(needs.transport);
  const membership = createMembership(participant);
  const keys = watchKeys({
    ...needs,
    ...{ context, membership, subscribe: line.subscribe, onMoved, onStanding: changed },
  });

  const devices = createPresentDevices();
  let present: readonly Participant[] = [];
  const presence = watchPresence(
    { roomId, clock: timeless },
    {
      ...{ transport: line, policy, membership, devices, own: NOBODY, directory: { saw() {} } },
      readImage: () => null,
      onNewcomer() {},
      onChange: presenceChanged,
    },
  );

  /** What was said under keys that the room left before the read mark has been read. */
  const past = () => keys.state.past().filter(({ leftAt }) => leftAt >= readAt);
  const isRemoved = (person: string) => membership.removed.has(person);
  const openLog = (options: Partial<ConversationLogOptions>) =>
    createConversationLog({
      ...{ clock, archive, roomId, policy, epoch: keys.state.current, past: past(), expiresAt: needs.endsAt },
      transport: policy?.quiet ? SILENCE : line,
      isRemoved,
      ...options,
    });
  const { credential, deviceSk } = needs.device ?? {};
  const writer = credential && deviceSk ? { credential, deviceSk } : undefined;
  /** Most rooms have nothing to confirm, and this check takes longer than all else that opens a watch. */
  let isOwn: boolean | null = null;
  function canSend(): boolean {
    if (!writer || keys.standing !== 'current') return false;
    isOwn ??= isOwnPass(writer, needs, roomId);
    return isOwn && credentialExpiry(writer.credential) > nowSeconds(clock);
  }
  const chat = policy?.quiet ? null : openLog({ since: readAt || undefined, writer, canSend });
  const control = openLog({ channel: CONTROL_CHANNEL });
  const countUnread = createUnreadCount({ participant, name: needs.selfName }, policy);

  const room = {
    get epoch() {
      return keys.state.current.epoch;
    },
    leftAt: (epoch: number) => keys.state.at(epoch)[0]?.leftAt ?? null,
    channel: () => control,
    isRemoved,
  };
  const looks = watchAppearance(room, { ...needs, clock: timeless, onChange: changed });

  function changed(): void {
    if (life.signal.aborted) return;
    // before that, somebody who was removed may seem to have had the last word
    if (keys.standing !== 'unknown') looks.settle();
    tell(needs.onChange);
  }

  function presenceChanged(): void {
    const now = peopleHere(devices.present());
    // most say only that they are still there
    if (JSON.stringify(now) === JSON.stringify(present)) return;
    present = now;
    changed();
  }

  function onMoved(): void {
    for (const log of [chat, control]) log?.rekey(keys.state.current, past());
    presence.follow(keys.state.current);
    presence.sweep();
    changed();
  }

  chat?.onChange(changed);
  presence.follow(keys.state.current);
  keys.follow();

  return {
    roomId,
    get name() {
      return looks.name()?.name ?? null;
    },
    get logo() {
      return looks.logo()?.image;
    },
    chat,
    present: () => present,
    unread: (read) => countUnread(chat?.messages() ?? [], present, read),
    sweep: presence.sweep,
    close() {
      life.abort();
      for (const part of [looks, presence, chat, control, keys]) part?.close();
    },
  };
}

function isOwnPass({ credential, deviceSk }: Writer, { participant, clock }: RoomWatchNeeds, roomId: string): boolean {
  const pass = verifyDeviceCredential(credential, { roomId, now: nowSeconds(clock) });
  return pass.ok && pass.participant === participant && pass.device === publicKeyOf(deviceSk);
}
