import type { ConversationLog } from '../chat/conversation-log.ts';
import { ConversationClosedError } from '../chat/errors.ts';
import { type Statement, signStatement } from '../chat/signed-statements.ts';
import { randomBytes, toHex, wipe } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import { createListeners, guardCalls } from '../flow/listeners.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { evaluateAccess } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import {
  admissionCancelled,
  CredentialExpiredError,
  CredentialRetentionError,
  ROOM_PAST_END_MESSAGE,
} from '../room/errors.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import { deriveRoom } from '../room/room-keys.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import type { RosterProfile } from '../room/wire/roster-profile.ts';
import { createAdmissionGate } from './admission-gate.ts';
import { checkAgent } from './agent-self.ts';
import { type CallDescriptors, createCallDescriptors } from './call-descriptors.ts';
import { type CallLink, createCallLink } from './call-link.ts';
import { createCredentialDirectory } from './credential-directory.ts';
import { createFixedPass, createRenewedPass, leftTheRoom } from './device-pass.ts';
import type { EpochStanding } from './epoch-state.ts';
import { followRoom } from './follow-room.ts';
import { createSessionHost, type SessionHost } from './host/session-host.ts';
import type { RekeyOrder } from './keeper/authority-rekey.ts';
import { createLiveRecordings, type LiveRecordings } from './live-recordings.ts';
import { type LockWatch, watchLock } from './lock-news.ts';
import type { NamedPerson, Participant } from './people-view.ts';
import type { RoomChannel } from './room-channel.ts';
import { createRoomEpochs } from './room-epochs.ts';
import { createRoomPeople } from './room-people.ts';
import { expiryOf, type SessionContext, type SessionVoice } from './session-context.ts';
import type { KnownNames, RoomSessionOptions, SessionPerson } from './session-options.ts';

export type RelayDevice = Pick<RosterEntry, 'participant' | 'device' | 'agent' | 'wirrelKey'>;

/** A room that this device is in, or is about to enter. */
export interface RoomSession {
  readonly roomId: string;
  /** The person for whom this device acts. */
  readonly participant: string;
  /** This device's public key. */
  readonly device: string;
  /** The room's own conversation. Throws before `join`. */
  readonly chat: ConversationLog;
  /** Another conversation of the room. The same name returns the same log. Throws before `join`. */
  channel(name: string): ConversationLog;
  /**
   * A channel that is not a conversation, such as the room's board. The same name returns the same channel. Throws before
   * `join`.
   */
  dataChannel(name: string): RoomChannel;

  /**
   * Resolves when the conversations are ready. With a credential from an earlier visit this needs no answer from other devices.
   * After a failure the session has left, unless a new credential could not be stored: then the caller may try again.
   */
  join(): Promise<void>;
  /** A credential that is valid for sending now, renewed when necessary. Rejects with `CredentialRenewalError`. */
  ensureCredential(options?: { readonly timeoutMs?: number }): Promise<NostrEvent>;
  /**
   * Waits for the room's present key, without which this device sends nothing. Gives false when it has not come in time. Rejects with
   * `ConversationClosedError` when the room is over.
   */
  ensureKey(options?: { readonly timeoutMs?: number }): Promise<boolean>;
  /** For an event that was signed on an earlier visit. It is refused like any other once the room has a new key. */
  publish(event: NostrEvent): Promise<unknown>;
  setDisplayName(name: string): void;

  /** This person first, then everybody who is present now. The same array until it changes. */
  participants(): readonly Participant[];
  /** The names that this person has for others, who may have told the room none. The same object until a name changes. */
  known(): KnownNames | null;
  /** The listener is called when a person enters or leaves, or when their entry changes. */
  onChange(listener: (participants: readonly Participant[]) => void): () => void;
  /** This person has admitted the participant, so this device may hand them the room's newer keys. */
  letIn(participant: string): void;
  /** Shares this person's public profile with the room. Throws the sentence to show when that is impossible. */
  shareProfile(profile: unknown): void;
  /** The profile that a participant shared with the room, or null. */
  profileOf(participant: string): RosterProfile | null;

  readonly calls: CallLink;
  /** The recordings of calls, as their devices announce them. */
  readonly recordings: Omit<LiveRecordings, 'take'>;
  /** The servers for calls. */
  readonly descriptors: CallDescriptors;
  /** Whether it is a device of this person, as far as the room knows. */
  isOwnDevice(device: string): boolean;
  /** The devices that are present, in the form that call-relay nodes use. This one comes first. */
  relayDevices(): readonly RelayDevice[];

  /** Whether this device can rekey the room, and so remove people. */
  readonly keepsRoom: boolean;
  /**
   * Only for a device that keeps the room: signs a statement that every member can check. Throws the sentence that says what is
   * wrong with it.
   */
  sign<Of extends Statement>(statement: Of): ReturnType<typeof signStatement<Of>>;
  /** Everybody who gets the room's next key, whether they are present or not. */
  nextMembers(): readonly string[];
  /** The people who were here on this visit or an earlier one, each with their last name. The same array until it changes. */
  seenPeople(): readonly NamedPerson[];
  /** Whether the person was removed. Their earlier messages stay. */
  isRemoved(participant: string): boolean;
  /** The people who were removed. */
  readonly removed: ReadonlySet<string>;
  /** The keeper's account knows that these people were removed. Where the room has not told it, this device lacks its present key. */
  missedRemovals(people: readonly string[]): void;
  /** How many times the room's key has changed. */
  readonly epoch: number;
  /** The room has a newer key, which this device still lacks. */
  readonly isBehind: boolean;
  /** The listener is called when that may have changed. */
  onBehind(listener: () => void): () => void;
  /** The listener gets the news about the room's key that people should see. */
  readonly onLockNews: LockWatch['onNews'];
  /** When the room left the key of that number. Null when it has not, or when this device cannot tell. */
  leftAt(epoch: number): Seconds | null;
  /**
   * Changes the room's key, which only the device that keeps the room can do. Resolves when the room has the new key. After a
   * failure it may be tried again without giving a member two keys.
   */
  rekey(order: RekeyOrder): Promise<void>;

  /** May be called twice, and at any time. */
  leave(): Promise<void>;
}

/** Throws when the secret or the given credential is invalid. Sends nothing before `join`. */
export function createRoomSession(options: RoomSessionOptions): RoomSession {
  const host = createSessionHost(options.protocol, options.device.clock);
  return host.step('session-construction', () => openSession(options, host));
}

function openSession({ room, device, on = {}, ...options }: RoomSessionOptions, host: SessionHost): RoomSession {
  const { clock, random, deviceSk } = device;
  const transport = host.transport(device.transport);
  const person = host.person(options.person);
  const { policy, endsAt, authority, authoritySk, requireFreshEpoch = false } = room;
  const { roomId, roomKey } = deriveRoom(room.secret);
  const events = guardCalls(on, 'room session');
  const left = new AbortController();
  const hasEnded = () => endsAt !== undefined && nowSeconds(clock) >= endsAt;
  const context: SessionContext = {
    roomId,
    device: publicKeyOf(deviceSk),
    clock,
    random,
    signal: left.signal,
    live: () => !left.signal.aborted && !hasEnded(),
    host,
  };
  const participant = participantOf(person, context);
  if (authoritySk && publicKeyOf(authoritySk) !== authority) throw new Error('only the room authority can rekey it');

  const unconfirmed = requireFreshEpoch ? new Error('room authority has not confirmed admission') : null;
  const gate = createAdmissionGate(transport, unconfirmed);
  const pass = person.identity ? createRenewedPass(context, person, useCredential) : createFixedPass(context, person);
  let credential: NostrEvent | null = null;
  let joining: Promise<void> | null = null;

  const standings = createListeners('standing in a room');
  const directory = createCredentialDirectory(clock);
  /** This window of the device. */
  const own = { participant, device: context.device, sid: toHex(randomBytes(4)) };
  const keys = { deviceSk, otherSks: device.otherSks, sealSks: pass.sealSks, authoritySk };
  const followed = followRoom(context, {
    room,
    participant,
    transport,
    archive: device.archive,
    blocked: person.blocked,
    on: {
      ...events,
      gap(gap) {
        lock.gap(gap);
        events.gap?.(gap);
      },
    },
    device: keys,
    directory,
    keepsRoom: authoritySk !== undefined,
    presence: {
      own,
      readImage: device.readImage,
      isInTouch: (device) => calls.isInTouch(device),
      onNewcomer: () => people.greet(),
      onDescriptor: (event, epoch) => descriptors.hear(event, epoch),
      onRecording: (entry) => recordings.take(entry),
      onChange: () => people.changed(),
    },
    ask: (...question) => epochs.ask(...question),
    lookForNewer: (take) => epochs.lookForNewer(take),
    onKeyLeft() {
      giveKey();
      gate.drop(new ConversationClosedError());
    },
    onMoved() {
      lock.moved();
      if (followed.logs) people.update();
      epochs.moved();
    },
    onStanding,
  });
  const lock = watchLock(followed.known.ledger.read);
  const epochs = createRoomEpochs(context, {
    room,
    roomKey,
    followed,
    participant,
    device: keys,
    directory,
    transport,
    archive: device.archive,
    credential: mustBeIn,
    proof: person.proof,
    name: () => people.here()[0]?.name ?? undefined,
    onUnknownAsking: events.unknownAsking,
  });
  const voice: SessionVoice = {
    participant,
    deviceSk,
    expiresAt: expiryOf(room, clock),
    epoch: () => followed.known.state.current,
    publish: gate.publish,
    credential: () => credential,
    proof: person.proof,
  };
  const people = createRoomPeople(context, {
    voice,
    followed,
    sid: own.sid,
    name: person.name,
    nameAt: person.nameAt,
    agent: person.agent,
    readImage: device.readImage,
    onHeartbeat: pass.check,
  });
  const calls = createCallLink(context, { voice, people, isExposed: () => followed.standing === 'exposed' });
  const recordings = createLiveRecordings(context, { deviceSk, authority, people });
  const descriptors = createCallDescriptors(context, { voice, policy, membership: followed.known.membership });
  giveKey();

  function giveKey(): void {
    transport.rekey?.(followed.known.state.current.key.slice(), followed.known.state.past());
    calls.rekey();
  }

  async function enter(): Promise<void> {
    if (left.signal.aborted) throw admissionCancelled();
    if (hasEnded()) throw new Error(ROOM_PAST_END_MESSAGE);
    const access = policy && evaluateAccess(policy, participant, person.proof, nowSeconds(clock), roomId);
    if (access && !access.admitted) throw new Error(access.reason);
    if (person.agent) checkAgent(person.agent, participant, policy, nowSeconds(clock));
    credential = await pass.admit();
    if (requireFreshEpoch && context.live()) await epochs.confirm();
    if (!context.live()) throw admissionCancelled();

    const logs = followed.openLogs({
      transport: {
        publish: gate.publish,
        subscribe: (...wanted) => transport.subscribe(...wanted),
        checkSize: (event) => transport.checkSize?.(event),
        get connected() {
          return transport.connected !== false;
        },
        onConnection: (listener) => transport.onConnection?.(listener) ?? (() => {}),
      },
      writer: {
        credential,
        deviceSk,
        proof: person.proof,
        name: people.here()[0]?.name ?? undefined,
        owner: person.agent?.owner,
        copyOptions: host.copy,
        renewCredential: ensureCredential,
      },
      canSend: () => followed.standing !== 'behind' && followed.standing !== 'out',
    });
    host.step('chat-construction', () => logs.open()); // first, because every screen waits for the messages
    people.listen();
    epochs.listen();
    // messages may be read at once, and only sending waits for the relays' answer about newer keys
    if (requireFreshEpoch) onStanding(followed.standing);
    else followed.follow();
  }

  function onStanding(standing: EpochStanding): void {
    if (standing !== 'unknown') lock.begin(nowSeconds(clock));
    epochs.serve(standing);
    if (!followed.logs) return;
    if (standing === 'unknown' || standing === 'exposed') gate.wait();
    else if (standing !== 'current') gate.close(new ConversationClosedError());
    else {
      gate.open();
      people.speak();
    }
    standings.tell();
  }

  function mustBeIn(): NostrEvent {
    if (!credential) throw new Error('Join the room before sending');
    return credential;
  }

  function useCredential(renewed: NostrEvent): void {
    credential = renewed;
    followed.logs?.setCredential(renewed);
    people.update();
  }

  async function enterOrLeave(): Promise<void> {
    try {
      await enter();
    } catch (error) {
      const wasCancelled = left.signal.aborted;
      if (wasCancelled || !(error instanceof CredentialRetentionError)) await leave();
      throw wasCancelled ? admissionCancelled() : error;
    }
  }

  async function ensureCredential(wait?: { readonly timeoutMs?: number }): Promise<NostrEvent> {
    if (left.signal.aborted) throw leftTheRoom();
    if (!followed.logs) throw new Error('Join the room before sending');
    return pass.ensure(wait);
  }

  function ensureKey({ timeoutMs }: { readonly timeoutMs?: number } = {}): Promise<boolean> {
    return new Promise((resolve, reject) => {
      const stopWaiting = timeoutMs === undefined ? () => {} : clock.later(() => end(() => resolve(false)), timeoutMs);
      const stopHearing = standings.add(look);
      function end(settle: () => void): void {
        stopWaiting();
        stopHearing();
        settle();
      }
      function look(): void {
        if (!context.live() || followed.standing === 'out') end(() => reject(new ConversationClosedError()));
        else if (followed.standing !== 'behind') end(() => resolve(true));
      }
      look();
    });
  }

  async function leave(): Promise<void> {
    // sent while this session may still send
    if (people.own().call) calls.setCall(null);
    const farewell = people.leave();
    left.abort();
    standings.tell();
    descriptors.close();
    gate.close(admissionCancelled());
    epochs.close();
    followed.close();
    wipe(roomKey);
    host.timers.close();
    await Promise.all([farewell, pass.close()]);
  }

  return {
    roomId,
    participant,
    device: context.device,
    get chat() {
      if (!followed.logs) throw new Error('join the room before using chat');
      return followed.logs.open();
    },
    channel(channel) {
      if (!followed.logs || left.signal.aborted) throw new Error('join the room before using a channel');
      const { logs } = followed;
      return host.step('channel-construction', () => logs.open(channel));
    },
    dataChannel(name) {
      if (!followed.logs || left.signal.aborted) throw new Error('join the room before using a channel');
      const { logs } = followed;
      return host.step('channel-construction', () => logs.dataChannel(name));
    },
    async join() {
      if (followed.logs) throw new Error('room already joined');
      joining ??= host.step('session-join', enterOrLeave).finally(() => {
        joining = null;
      });
      return joining;
    },
    ensureCredential,
    ensureKey,
    async publish(event) {
      if (!followed.logs) throw new ConversationClosedError();
      return followed.logs.publish(event);
    },
    keepsRoom: authoritySk !== undefined,
    sign(statement) {
      if (!authoritySk) throw new Error('only the room authority can sign for it');
      return signStatement(statement, roomId, authoritySk);
    },
    nextMembers: followed.known.rivals.nextMembers,
    seenPeople: followed.seenPeople,
    isRemoved: followed.isRemoved,
    removed: followed.known.membership.removed,
    missedRemovals: (people) => followed.sync?.missedRemovals(people),
    get epoch() {
      return followed.epoch;
    },
    get isBehind() {
      return followed.standing === 'behind';
    },
    onBehind: standings.add,
    onLockNews: lock.onNews,
    leftAt: followed.leftAt,
    rekey: async (order) => host.step('rekey-preparation', () => epochs.rekey(order)),
    setDisplayName(value) {
      const chosen = sanitiseDisplayName(value);
      if (!chosen || !followed.logs || left.signal.aborted) throw new Error('Enter a name in an open room.');
      followed.logs.setDisplayName(chosen);
      people.update({ name: chosen });
    },
    participants: people.here,
    known: () => person.known?.() ?? null,
    onChange: people.onChange,
    letIn: (person) => followed.known.membership.letIn(person.toLowerCase()),
    shareProfile(profile) {
      const isPossible = followed.logs !== null && !left.signal.aborted && !policy?.quiet;
      if (!isPossible) throw new Error('Profile sharing is unavailable in this room.');
      people.shareProfile(profile);
    },
    profileOf: people.profileOf,
    calls,
    recordings,
    descriptors,
    isOwnDevice: (device) =>
      device === context.device ||
      directory.credentialFor(device)?.pubkey === participant ||
      followed.logs
        ?.open()
        .messages()
        .some((said) => said.device === device && said.participant === participant) === true,
    relayDevices: () => [people.own(), ...people.everybody()],
    leave,
  };
}

/** The person whose signer is available, or the one who signed the credential. */
function participantOf(person: SessionPerson, { roomId, device, clock }: SessionContext): string {
  if (person.identity) return person.identity.pubkey.toLowerCase();
  const check = verifyDeviceCredential(person.credential, { roomId, now: nowSeconds(clock) });
  if (!check.ok) {
    const Rejection = check.reason === 'expired' ? CredentialExpiredError : Error;
    throw new Rejection(`device credential rejected: ${check.reason}`);
  }
  if (check.device !== device) throw new Error('device credential names a different device');
  return check.participant;
}
