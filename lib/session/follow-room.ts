import { type ArchivePort, NO_ARCHIVE } from '../chat/archive-port.ts';
import type { ConversationLogOptions } from '../chat/conversation-log.ts';
import type { ChangingRoom } from '../chat/watch-room-changes.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { Line } from '../nostr/bundled-subscriptions.ts';
import type { PresentScope } from '../room/epochs/past-epochs.ts';
import type { EpochStanding } from './epoch-state.ts';
import { createEpochSync, type EpochSync, type EpochSyncNeeds } from './epoch-sync.ts';
import { epochToKeep, type KnownEpochs, resumeEpochs } from './kept-epochs.ts';
import { type PresenceNeeds, watchPresence } from './presence-watch.ts';
import { createPresentDevices, type PresentDevices } from './present-devices.ts';
import { createRoomLogs, type RoomLogs } from './room-logs.ts';
import type { DeviceKeys } from './seal-secrets.ts';
import { expiryOf, type SessionContext } from './session-context.ts';
import type { BlockList, KnownRoom, SessionEvents } from './session-options.ts';

export type FollowRoomNeeds = {
  readonly room: KnownRoom;
  /** As whom the room is followed. Once they are removed, it is over. */
  readonly participant: string;
  /** Opens the copies of new keys. Null for a device that the room does not know: it stays with the key that it has. */
  readonly device: DeviceKeys | null;
  readonly transport: Line;
  readonly archive?: ArchivePort | undefined;
  readonly blocked?: BlockList | undefined;
  /** What was said under keys that the room left before then is of no interest. Whole seconds. */
  readonly since?: number | undefined;
  readonly presence: Omit<PresenceNeeds, 'transport' | 'policy' | 'devices' | 'membership'>;
  readonly ask?: EpochSyncNeeds['ask'];
  readonly lookForNewer?: EpochSyncNeeds['lookForNewer'];
  readonly on: Omit<SessionEvents, 'unknownAsking'>;
  /** What was made for the key before must not be said any more. */
  onKeyLeft?(): void;
  /** There is another key, or somebody was removed. People and conversations are followed under it already. */
  onMoved(): void;
  onStanding(standing: EpochStanding): void;
};

/**
 * A room as it is heard, without a word of this device: its keys, the people who are there and what they say. A session adds a
 * voice to it, a watch a count of what is new. No timer runs in it once relays have answered, so that a hundred rooms can be
 * followed at once.
 */
export interface FollowedRoom extends ChangingRoom {
  /** They were removed. */
  isRemoved(participant: string): boolean;
  /** How many times the room's key has changed. */
  readonly epoch: number;
  /** When it left the key of that number, in whole seconds; null when it has not, or when this device cannot tell. */
  leftAt(epoch: number): number | null;
  readonly known: KnownEpochs;
  /** Null where nobody can move the room, or this device cannot go along. */
  readonly sync: EpochSync | null;
  /** `unknown` until relays have shown whether the room has moved. */
  readonly standing: EpochStanding;
  /** Null before `openLogs`. */
  readonly logs: RoomLogs | null;
  readonly devices: PresentDevices;

  openLogs(options: Pick<ConversationLogOptions, 'transport' | 'writer' | 'canSend'>): RoomLogs;
  /** Hears from now on who is there. */
  listen(): void;
  /** Notices who went without a word. To be called every few seconds. */
  sweep(): void;
  /** Goes from now on where the room goes, beginning with where this device was last. */
  follow(): void;
  close(): void;
}

/** Whatever relays bring later from somebody who was removed, they may have written since, and dated back. */
const CATCHING_UP_MS = 10 * 60 * 1000;

export function followRoom(
  context: Pick<SessionContext, 'roomId' | 'clock' | 'signal'>,
  needs: FollowRoomNeeds,
): FollowedRoom {
  const { clock, roomId } = context;
  const { room, participant, device, transport, archive = NO_ARCHIVE, blocked, since = 0, on } = needs;
  const { policy, authority, expectedEpoch = 0 } = room;
  const known = resumeEpochs(room, participant, (conflict) => on.conflict?.(conflict));
  const { state: keys, ledger, membership } = known;
  const isBlocked = (person: string) => person !== participant && blocked?.has(person) === true;
  const devices = createPresentDevices(isBlocked);
  const presence = watchPresence(context, { ...needs.presence, transport, policy, membership, devices });
  let logs: RoomLogs | null = null;
  let isListening = false;
  let keyId = keys.current.id;
  /** Whether this device knew the room's present key before anything happened that it hears of now. */
  let isUpToDate = false;
  const knownAsRemoved = new Set(membership.removed);
  /** With the moment when this device heard of it. */
  const removedMeanwhile = new Map<string, number>();

  const sync =
    authority !== undefined && device
      ? createEpochSync(context, {
          transport,
          archive,
          authority,
          participant,
          device,
          known,
          expected: expectedEpoch,
          ask: needs.ask,
          lookForNewer: needs.lookForNewer,
          onMoved: moved,
          onStanding(standing) {
            if (standing === 'current' || standing === 'unknown') isUpToDate = standing === 'current';
            needs.onStanding(standing);
            logs?.standingChanged();
          },
          on,
        })
      : null;

  function present(): PresentScope {
    const { id, key, epoch } = keys.current;
    const [next] = ledger.ahead(keys.current);
    return next ? { id, key, leftAt: next.event.created_at, lost: next.epoch === epoch || undefined } : { id, key };
  }
  const past = () => keys.past().filter(({ leftAt }) => leftAt >= since);
  const isRemoved = (person: string) => membership.removed.has(person);

  function moved(): void {
    if (keyId !== keys.current.id) {
      keyId = keys.current.id;
      needs.onKeyLeft?.();
      membership.forgetSeen();
    }
    for (const person of membership.removed) {
      if (!isUpToDate && !knownAsRemoved.has(person)) removedMeanwhile.set(person, clock.steadyMs());
      knownAsRemoved.add(person);
    }
    logs?.rekey(present(), past());
    if (isListening) presence.follow(present());
    presence.sweep();
    needs.onMoved();
    on.epoch?.(epochToKeep(known, nowSeconds(clock)));
  }

  const unfollowBlocks = blocked?.onChange(() => {
    logs?.refreshPolicy();
    needs.presence.onChange();
  });

  return {
    known,
    sync,
    devices,
    get standing() {
      return sync?.standing ?? 'current';
    },
    get logs() {
      return logs;
    },
    get epoch() {
      return keys.current.epoch;
    },
    leftAt: keys.leftAt,
    isRemoved,
    channel(name) {
      if (!logs) throw new Error('the conversations of this room are not open');
      return logs.open(name);
    },
    openLogs(options) {
      logs = createRoomLogs({
        transport: options.transport,
        writer: options.writer,
        canSend: options.canSend,
        clock,
        archive,
        roomId,
        epoch: present(),
        past: past(),
        policy,
        reader: participant,
        expiresAt: expiryOf(room, clock),
        isBlocked,
        isMember: membership.isMember,
        isRemoved,
        standing: () => sync?.standing ?? 'current',
        wasRemovedMeanwhile(person) {
          const heardAt = removedMeanwhile.get(person);
          return heardAt !== undefined && clock.steadyMs() - heardAt < CATCHING_UP_MS;
        },
        onMessage({ participant, device, credential, sentAt }, isCurrent) {
          // relays see how many get the next key: in a quiet room that must not tell who has written
          if (policy?.quiet) return;
          if (isCurrent) membership.saw(participant);
          needs.presence.directory?.saw(device, credential, sentAt);
        },
      });
      return logs;
    },
    listen() {
      isListening = true;
      presence.follow(present());
    },
    sweep: presence.sweep,
    follow() {
      if (sync) void sync.listen().then(() => sync.follow());
      else needs.onStanding('current');
    },
    close() {
      unfollowBlocks?.();
      presence.close();
      logs?.close();
      sync?.close();
      keys.wipe();
    },
  };
}
