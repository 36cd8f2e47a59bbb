import type { ConversationLog } from '../../chat/conversation-log.ts';
import { ConversationClosedError } from '../../chat/errors.ts';
import { wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { evaluateAccess } from '../access/room-policy.ts';
import { verifyDeviceCredential } from '../credentials/device-credential.ts';
import { admissionCancelled, CredentialRetentionError, ROOM_PAST_END_MESSAGE } from '../errors.ts';
import { sanitiseDisplayName } from '../names.ts';
import { deriveRoom } from '../room-keys.ts';
import { createAdmissionGate } from './admission-gate.ts';
import { createFixedPass, createRenewedPass, leftTheRoom } from './device-pass.ts';
import { watchEpochs } from './epoch-sync.ts';
import { type Participant, peopleOf, samePeople } from './people-view.ts';
import { createRoomLogs, type RoomLogs } from './room-logs.ts';
import { type SessionContext, tell } from './session-context.ts';
import type { RoomSessionOptions, SessionIdentity } from './session-options.ts';

/** A room that this device is in, or is about to enter. */
export interface RoomSession {
  readonly roomId: string;
  /** The person for whom this device acts. */
  readonly participant: string;
  /** The room's own conversation. Throws before `join`. */
  readonly chat: ConversationLog;
  /** A conversation beside it. The same name gives the same log. Throws before `join`. */
  channel(name: string): ConversationLog;

  /**
   * Resolves when the conversations stand. With a credential from an earlier visit that takes no answer from anybody. After
   * a failure the session has left, except when a new credential could not be kept: then it may be tried again.
   */
  join(): Promise<void>;
  /** A credential that is good for sending now, renewed when it has to be. Rejects with `CredentialRenewalError`. */
  ensureCredential(options?: { readonly timeoutMs?: number }): Promise<NostrEvent>;
  /** For an event that was signed on an earlier visit. Refused like any other once the room has moved to a new key. */
  publish(event: NostrEvent): Promise<unknown>;
  setDisplayName(name: string): void;

  /** This person first, then everybody whose messages are here. The same array until something changes. */
  participants(): readonly Participant[];
  /** Told when the people or their names change. */
  onChange(listener: (participants: readonly Participant[]) => void): () => void;

  /** May be called twice, and at any time. */
  leave(): Promise<void>;
}

/** Throws when the secret or the given credential is not sound. Nothing is asked or published before `join`. */
export function createRoomSession(options: RoomSessionOptions): RoomSession {
  const { transport, clock, policy, authority, endsAt, deviceSk } = options;
  const { roomId, roomKey } = deriveRoom(options.secret);
  const left = new AbortController();
  const hasEnded = () => endsAt !== undefined && nowSeconds(clock) >= endsAt;
  const context: SessionContext = {
    roomId,
    device: publicKeyOf(deviceSk),
    clock,
    signal: left.signal,
    live: () => !left.signal.aborted && !hasEnded(),
  };
  const participant = participantOf(options, context);

  const gate = createAdmissionGate(transport);
  const pass = options.identity
    ? createRenewedPass(context, options, (credential) => logs?.setCredential(credential))
    : createFixedPass(context, options);

  const listeners = new Set<(participants: readonly Participant[]) => void>();
  let name = sanitiseDisplayName(options.name);
  let people: readonly Participant[] = [{ participant, name }];
  let joining: Promise<void> | null = null;
  /** There are conversations from the moment that the session has joined. */
  let logs: RoomLogs | null = null;
  let stopWatching = () => {};

  async function enter(): Promise<void> {
    if (left.signal.aborted) throw admissionCancelled();
    if (hasEnded()) throw new Error(ROOM_PAST_END_MESSAGE);
    const access = policy && evaluateAccess(policy, participant, undefined, nowSeconds(clock), roomId);
    if (access && !access.admitted) throw new Error(access.reason);
    const credential = await pass.admit();
    if (!context.live()) throw admissionCancelled();

    logs = createRoomLogs({
      transport: { publish: gate.publish, subscribe: (...wanted) => transport.subscribe(...wanted) },
      clock,
      roomId,
      epoch: { id: roomId, key: roomKey },
      policy,
      writer: { credential, deviceSk, name: name ?? undefined, renewCredential: ensureCredential },
      expiresAt: endsAt,
    });
    logs.open().onChange(refreshPeople);
    // messages may be read at once; only sending waits for what the relays know of newer keys
    if (authority) stopWatching = watchEpochs(context, transport, authority, { onSettled: gate.open, onMoved });
    else gate.open();
  }

  function onMoved(): void {
    gate.shut(new ConversationClosedError());
    logs?.stopSending();
    tell(() => options.onEpochWaiting?.(true, 'moved'));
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
    if (!logs) throw new Error('Join the room before sending');
    return pass.ensure(wait);
  }

  function refreshPeople(): void {
    const now = peopleOf({ participant, name }, logs?.open().messages() ?? []);
    if (samePeople(people, now)) return;
    people = now;
    for (const listener of listeners) tell(() => listener(now));
  }

  async function leave(): Promise<void> {
    left.abort();
    stopWatching();
    gate.shut(admissionCancelled());
    logs?.close();
    listeners.clear();
    wipe(roomKey);
    await pass.close();
  }

  return {
    roomId,
    participant,
    get chat() {
      if (!logs) throw new Error('join the room before using chat');
      return logs.open();
    },
    channel(channel) {
      if (!logs || left.signal.aborted) throw new Error('join the room before using a channel');
      return logs.open(channel);
    },
    async join() {
      if (logs) throw new Error('room already joined');
      joining ??= enterOrLeave().finally(() => {
        joining = null;
      });
      return joining;
    },
    ensureCredential,
    publish: gate.publish,
    setDisplayName(value) {
      const chosen = sanitiseDisplayName(value);
      if (!chosen || !logs || left.signal.aborted) throw new Error('Enter a name in an open room.');
      name = chosen;
      logs.setDisplayName(chosen);
      refreshPeople();
    },
    participants: () => people,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    leave,
  };
}

/** The person whose signer is at hand, or the one who signed the credential. */
function participantOf(person: SessionIdentity, { roomId, device, clock }: SessionContext): string {
  if (person.identity) return person.identity.pubkey.toLowerCase();
  const check = verifyDeviceCredential(person.credential, { roomId, now: nowSeconds(clock) });
  if (!check.ok) throw new Error(`device credential rejected: ${check.reason}`);
  if (check.device !== device) throw new Error('device credential names a different device');
  return check.participant;
}
