import { wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds, pause } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { credentialExpiry } from '../../room/credentials/device-credential.ts';
import { credentialSealKey } from '../../room/credentials/seal-keys.ts';
import { encodeRekeyEvent, generateEpochSecret, type RekeyRecipient } from '../../room/epochs/rekey-writer.ts';
import type { Expiry } from '../../room/events/expiration.ts';
import { type CredentialDirectory, type KnownDevice, SELDOM_SECONDS } from '../credential-directory.ts';
import type { HeldEpoch } from '../epoch-state.ts';
import type { EpochSync } from '../epoch-sync.ts';
import { epochToKeepAfter, type KnownEpochs } from '../kept-epochs.ts';
import type { PresentDevices } from '../present-devices.ts';
import type { SessionContext } from '../session-context.ts';
import type { KeptEpoch } from '../session-options.ts';

/** What a rekey is for. */
export type RekeyOrder = {
  /** People who must not be able to read later messages. */
  readonly removed?: readonly string[] | undefined;
  /** The admin who asked for it. */
  readonly by?: string | undefined;
  /** Ends the room for everybody. */
  readonly closed?: boolean | undefined;
  /** With `closed`: all members' devices delete the room as well. */
  readonly destruct?: boolean | undefined;
  /** A regular change of the key that removes no member. */
  readonly scheduled?: boolean | undefined;
};

export type AuthorityRekeyNeeds = {
  readonly authoritySk: Uint8Array;
  readonly expiresAt?: Expiry | undefined;
  /** Members who are away during a removal have to ask for the new key. */
  readonly keysByHand?: boolean | undefined;
  readonly known: KnownEpochs;
  readonly directory: CredentialDirectory;
  readonly sync: Pick<EpochSync, 'standing' | 'take'>;
  /** This device's own credential, if it has one. */
  readonly credential: () => NostrEvent | null;
  readonly devices: Pick<PresentDevices, 'present'>;
  /** `toKeep` returns the state to keep of the room once this event has changed its key. */
  publish(event: NostrEvent, toKeep: () => KeptEpoch): Promise<unknown>;
};

export type AuthorityRekey = {
  /**
   * Resolves when the room has the new key, and rejects when perhaps no device has heard of it. It may then be tried again.
   * Right after the room was opened, this waits until relays have said whether this device has the present key.
   */
  rekey(order: RekeyOrder): Promise<void>;
  /** Checks whether a removal was lost, and repeats it. Call this after each change of the room's key. */
  repeatLost(): void;
  /** Leaves repeating removals to other devices. */
  rest(): void;
  close(): void;
};

/** A key that the room is to get, and the epoch that it follows. */
type NextKey = { readonly current: HeldEpoch; readonly secret: Uint8Array; readonly order: RekeyOrder };

const TRY_AGAIN_MS = 5000;
/**
 * All devices of the authority notice a lost removal at once, and one repetition is enough. The device that made it goes first,
 * if it is present.
 */
const OTHERS_WAIT_MS = [1000, 3000] as const;
/** With more copies in a rekey, members could not hand it on to devices that have none. */
const MOST_WITH_AWAY = 64;
/** As long as a person keeps waiting after pressing a button. */
const KEY_WAIT_MS = 15_000;
const LOOK_AGAIN_MS = 250;

const unavailable = () => new Error('room authority is unavailable or changing epoch');

/** Changes the room's key, which only its authority can do. */
export function createAuthorityRekey(
  context: Omit<SessionContext, 'host'>,
  needs: AuthorityRekeyNeeds,
): AuthorityRekey {
  const { roomId, device, clock, random } = context;
  const { authoritySk, expiresAt, keysByHand = false, directory, sync } = needs;
  const { state, membership, rivals } = needs.known;
  /** A rekey that was not confirmed. Some relay may have it nevertheless. */
  let unconfirmed: NextKey | null = null;
  /** True for an order of a person, who waits for it. Automatic repetitions only delay it. */
  let isOrdered = false;
  let isRunning = false;
  let isOnDuty = false;
  let stopRepeating: (() => void) | null = null;

  const nextKey = (order: RekeyOrder): NextKey => ({
    current: state.current,
    secret: generateEpochSecret(),
    order,
  });

  function encode({ current, secret, order }: NextKey): { readonly event: NostrEvent; toKeep(): KeptEpoch } {
    const removed = new Set((order.removed ?? []).map((participant) => participant.toLowerCase()));
    const members = rivals.nextMembers().filter((participant) => !removed.has(participant));
    const began = current.rekey?.created_at ?? state.leftAt(current.epoch - 1) ?? 0;
    const event = encodeRekeyEvent({
      ...order,
      roomId,
      authoritySk,
      current,
      members,
      removed: [...removed],
      removedBefore: [...rivals.removed()].filter((participant) => !removed.has(participant)),
      next: { epoch: current.epoch + 1, secret },
      recipients: recipients(new Set(members), order.scheduled === true),
      commit: true,
      // the clock of another device of the authority may be ahead
      now: Math.max(nowSeconds(clock), began + 1),
      expiresAt,
    });
    const after = { secret, removed: [...removed], members, leftAt: event.created_at };
    return { event, toKeep: () => epochToKeepAfter(needs.known, after) };
  }

  /**
   * Members who are away could ask for the key when they return, but their list of rooms cannot: it would show no new messages
   * until they open the room. This device comes first: when no relay confirms the rekey and one has it nevertheless, its own
   * copy contains the key.
   */
  function recipients(members: ReadonlySet<string>, isScheduled: boolean): readonly RekeyRecipient[] {
    const stays = ({ participant }: { readonly participant: string }) => members.has(participant);
    const present = needs.devices
      .present()
      .filter(stays)
      .map((known) => known.device);
    const away = directory
      .recent(isScheduled ? undefined : SELDOM_SECONDS)
      .filter((known) => stays(known) && isLasting(known))
      .map((known) => known.device);
    const others = new Set([...present, ...(isScheduled || !keysByHand ? away : [])]);
    others.delete(device);
    const most = isScheduled ? others.size : Math.max(present.length, MOST_WITH_AWAY);
    return [
      { device, credential: needs.credential() ?? undefined },
      // for its computers that are off for months, or come later: members may have dropped a secret that lies between
      ...(keysByHand ? [] : [{ device: publicKeyOf(authoritySk) }]),
      ...Array.from([...others].slice(0, most), (each) => ({
        device: each,
        credential: directory.credentialFor(each) ?? undefined,
      })),
    ];
  }

  /** A device that a member has added for half a day has no seal key of its own, and may be in a removed person's hands by now. */
  const isLasting = ({ credential }: KnownDevice) =>
    credentialSealKey(credential) !== null || credentialExpiry(credential) > nowSeconds(clock);

  async function send(next: NextKey): Promise<void> {
    const { event, toKeep } = encode(next);
    rivals.made(event);
    // members who have heard that the room is over have left it, and no later rekey may continue it for the others
    if (!next.order.closed) unconfirmed = next;
    try {
      await needs.publish(event, toKeep);
    } catch (error) {
      // the relay may have returned the rekey without confirming it
      if (!state.at(next.current.epoch + 1).some(({ rekey }) => rekey?.id === event.id)) throw error;
    }
    sync.take(event);
    forgetUnconfirmed();
  }

  function forgetUnconfirmed(): void {
    wipe(unconfirmed?.secret);
    unconfirmed = null;
  }

  /** A session that has left no longer has the room's key, and a device that is behind has an old one. */
  function mustHoldKey(): void {
    if (!context.live() || !holdsKey()) throw unavailable();
  }

  const holdsKey = () => sync.standing === 'current' || sync.standing === 'exposed';

  async function untilPossible(): Promise<void> {
    const latest = clock.steadyMs() + KEY_WAIT_MS;
    while (isRunning || !holdsKey()) {
      if (!context.live() || sync.standing === 'out' || clock.steadyMs() >= latest) throw unavailable();
      await pause(clock, LOOK_AGAIN_MS);
    }
  }

  /** A rekey that has to be made before any other. */
  function overdue(): NextKey | null {
    // some members may have that key, and another one for the same epoch would separate them from the rest
    if (unconfirmed?.current === state.current) return unconfirmed;
    forgetUnconfirmed();
    const lost = rivals.lostRemoval();
    return lost && nextKey({ removed: lost.notice.removed, by: lost.notice.by });
  }

  async function rekey(order: RekeyOrder): Promise<void> {
    if (isOrdered) throw unavailable();
    isOrdered = true;
    try {
      await untilPossible();
      await change(order);
    } finally {
      isOrdered = false;
    }
  }

  async function change(order: RekeyOrder): Promise<void> {
    if (isRunning) throw unavailable();
    mustHoldKey();
    isRunning = true;
    try {
      for (let first = overdue(); first; first = overdue()) {
        await send(first);
        if (isDone(order)) return;
        mustHoldKey();
      }
      await send(nextKey(order));
    } finally {
      isRunning = false;
    }
  }

  function isDone({ removed = [], closed }: RekeyOrder): boolean {
    if (sync.standing === 'out') return true;
    return !closed && !rivals.lostRemoval() && removed.every((each) => membership.removed.has(each.toLowerCase()));
  }

  /** Another device of the authority gave the key to people whom this one, or a third one, has removed. */
  function repeatRemoval(): void {
    stopRepeating = null;
    if (!context.live() || !rivals.lostRemoval()) return;
    change({}).catch((error) => {
      console.warn('room authority: a removal has to be repeated:', error);
      if (isOnDuty) stopRepeating ??= clock.later(repeatRemoval, TRY_AGAIN_MS);
    });
  }

  function rest(): void {
    isOnDuty = false;
    stopRepeating?.();
    stopRepeating = null;
  }

  return {
    rekey,
    repeatLost() {
      isOnDuty = true;
      const lost = rivals.lostRemoval();
      if (!lost) return;
      const [shortest, longest] = OTHERS_WAIT_MS;
      const wait = rivals.isOwn(lost) ? 0 : shortest + random() * (longest - shortest);
      stopRepeating ??= clock.later(repeatRemoval, wait);
    },
    rest,
    close() {
      rest();
      forgetUnconfirmed();
    },
  };
}
