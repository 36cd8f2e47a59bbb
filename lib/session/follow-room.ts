import { type ArchivePort, NO_ARCHIVE } from '../chat/archive-port.ts';
import type { ConversationLogOptions } from '../chat/conversation-log.ts';
import type { ChangingRoom } from '../chat/watch-room-changes.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { Line } from '../nostr/bundled-subscriptions.ts';
import type { PresentScope } from '../room/epochs/past-epochs.ts';
import type { CredentialDirectory } from './credential-directory.ts';
import type { EpochStanding } from './epoch-state.ts';
import { createEpochSync, type EpochSync, type EpochSyncNeeds } from './epoch-sync.ts';
import { epochToKeep, type KnownEpochs, resumeEpochs } from './kept-epochs.ts';
import type { NamedPerson } from './people-view.ts';
import { type PresenceNeeds, watchPresence } from './presence-watch.ts';
import { createPresentDevices, type PresentDevices } from './present-devices.ts';
import { createRoomLogs, type RoomLogs } from './room-logs.ts';
import type { DeviceKeys } from './seal-secrets.ts';
import { createSeenPeople } from './seen-people.ts';
import { expiryOf, type SessionContext } from './session-context.ts';
import type { BlockList, KnownRoom, SessionEvents } from './session-options.ts';

export type FollowRoomNeeds = {
  readonly room: KnownRoom;
  /** The person who follows the room. When they are removed, the room is over for them. */
  readonly participant: string;
  /** Opens the copies of new keys. Null for a device that the room does not know: it keeps the key that it has. */
  readonly device: DeviceKeys | null;
  readonly transport: Line;
  readonly archive?: ArchivePort | undefined;
  readonly blocked?: BlockList | undefined;
  /** Messages under keys that the room left before this time are not needed. */
  readonly since?: Seconds | undefined;
  readonly presence: Omit<PresenceNeeds, 'transport' | 'policy' | 'devices' | 'membership' | 'people'>;
  /** The devices of others, with their credentials. */
  readonly directory?: CredentialDirectory | undefined;
  /** Whether this device can change the room's key. */
  readonly keepsRoom?: boolean | undefined;
  readonly ask?: EpochSyncNeeds['ask'];
  readonly lookForNewer?: EpochSyncNeeds['lookForNewer'];
  readonly on: Omit<SessionEvents, 'unknownAsking'>;
  /** Events that were made for the previous key may no longer be sent. */
  onKeyLeft?(): void;
  /** There is another key, or a person was removed. People and conversations already use it. */
  onMoved(): void;
  onStanding(standing: EpochStanding): void;
};

/**
 * A room that this device only reads: its keys, the people who are present and their messages. A session adds sending to it,
 * and a watch the number of new messages. It runs no timer once relays have answered, so that a hundred rooms can be followed
 * at once.
 */
export interface FollowedRoom extends ChangingRoom {
  /** Whether the person was removed. */
  isRemoved(participant: string): boolean;
  /** The people who were here on this visit or an earlier one. The same array until it changes. */
  seenPeople(): readonly NamedPerson[];
  /** How many times the room's key has changed. */
  readonly epoch: number;
  /** When the room left the key of that number. Null when it has not, or when this device cannot tell. */
  leftAt(epoch: number): Seconds | null;
  readonly known: KnownEpochs;
  /** Null when the room's key cannot change, or this device cannot follow it. */
  readonly sync: EpochSync | null;
  /** `unknown` until relays have answered about newer keys. */
  readonly standing: EpochStanding;
  /** Null before `openLogs`. */
  readonly logs: RoomLogs | null;
  readonly devices: PresentDevices;

  openLogs(options: Pick<ConversationLogOptions, 'transport' | 'writer' | 'canSend'>): RoomLogs;
  /** Starts to receive who is present. */
  listen(): void;
  /** Detects devices that left without saying so. Call this every few seconds. */
  sweep(): void;
  /** Follows the room's rekeys from now on, beginning with the epoch of this device's last visit. */
  follow(): void;
  close(): void;
}

/** When relays deliver an event of a removed member later than this, its sender may have written it since and dated it back. */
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
  const people = createSeenPeople(clock, {
    kept: room.people,
    known,
    directory: needs.directory,
    keepsRoom: needs.keepsRoom === true,
    isBlocked,
    keep: on.people,
  });
  const presence = watchPresence(context, { ...needs.presence, transport, policy, membership, people, devices });
  let logs: RoomLogs | null = null;
  /** The ids of the keys under which this device has kept something on this visit. */
  const inUse = new Set<string>();
  let isListening = false;
  let keyId = keys.current.id;
  /** Whether this device had the room's present key before any event that arrives now. */
  let isUpToDate = false;
  const knownAsRemoved = new Set(membership.removed);
  /** By person, the moment when this device learned of the removal. */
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
  const past = () =>
    [...keys.past(), ...keys.older().map((scope) => ({ ...scope, keptOnly: true as const }))].filter(
      ({ leftAt }) => leftAt >= since,
    );
  const isRemoved = (person: string) => membership.removed.has(person);

  function keepsUnder(id: string): void {
    const scope = inUse.has(id) || archive === NO_ARCHIVE ? null : keys.find(id);
    if (!scope) return;
    inUse.add(id);
    on.keyInUse?.(scope);
  }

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
    const { left, ...kept } = epochToKeep(known, nowSeconds(clock));
    // a device without an archive keeps nothing that the earlier keys could open
    on.epoch?.(archive === NO_ARCHIVE ? kept : { ...kept, left });
    people.moved();
  }

  const unfollowBlocks = blocked?.onChange(() => {
    people.blocksChanged();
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
    seenPeople: people.named,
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
        onMessage({ participant, device, credential, sentAt, name }, isCurrent) {
          // relays see how many devices get the next key, which must not reveal in a quiet room who has written
          const pass = policy?.quiet ? undefined : { device, credential };
          people.saw({ participant, at: sentAt, name, pass }, isCurrent && !policy?.quiet);
        },
        keepsUnder,
        onReceipt({ participant, device, credential, createdAt }) {
          people.saw({ participant, at: createdAt, pass: { device, credential } }, true);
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
      people.close();
      presence.close();
      logs?.close();
      sync?.close();
      keys.wipe();
    },
  };
}
