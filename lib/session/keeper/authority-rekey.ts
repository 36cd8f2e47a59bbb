import { wipe } from '../../crypto/bytes.ts';
import { nowSeconds, pause } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { encodeRekeyEvent, generateEpochSecret, type RekeyRecipient } from '../../room/epochs/rekey-writer.ts';
import type { Expiry } from '../../room/events/expiration.ts';
import type { CredentialDirectory } from '../credential-directory.ts';
import type { HeldEpoch } from '../epoch-state.ts';
import type { EpochSync } from '../epoch-sync.ts';
import { epochToKeepAfter, type KnownEpochs } from '../kept-epochs.ts';
import type { PresentDevices } from '../present-devices.ts';
import type { SessionContext } from '../session-context.ts';
import type { KeptEpoch } from '../session-options.ts';

/** What the room's next key is for. */
export type RekeyOrder = {
  /** People who shall read nothing that comes after. */
  readonly removed?: readonly string[] | undefined;
  /** The admin who asked for it. */
  readonly by?: string | undefined;
  /** Ends the room for everybody. */
  readonly closed?: boolean | undefined;
  /** With `closed`: everybody deletes it as well. */
  readonly destruct?: boolean | undefined;
  /** Made by the calendar: it removes nobody. */
  readonly scheduled?: boolean | undefined;
};

export type AuthorityRekeyNeeds = {
  readonly authoritySk: Uint8Array;
  readonly expiresAt?: Expiry | undefined;
  /** Whoever is away when somebody is removed has to ask for the new key. */
  readonly keysByHand?: boolean | undefined;
  readonly known: KnownEpochs;
  readonly directory: CredentialDirectory;
  readonly sync: Pick<EpochSync, 'standing' | 'take'>;
  /** This device's own, if it has one. */
  readonly credential: () => NostrEvent | null;
  readonly devices: Pick<PresentDevices, 'present'>;
  /** `toKeep` gives what to keep of the room once it has moved by this event. */
  publish(event: NostrEvent, toKeep: () => KeptEpoch): Promise<unknown>;
};

export type AuthorityRekey = {
  /**
   * Resolves when the room has moved, and rejects when nobody may have heard of it. It may then be tried again. Whoever has just
   * opened the room waits until relays have said whether this device has the present key.
   */
  rekey(order: RekeyOrder): Promise<void>;
  /** Looks whether a removal was lost, and repeats it. To be called after each move of the room. */
  repeatLost(): void;
  /** Leaves that to others. */
  rest(): void;
  close(): void;
};

/** A key that the room is to have, and the one that it follows. */
type NextKey = { readonly current: HeldEpoch; readonly secret: Uint8Array; readonly order: RekeyOrder };

const TRY_AGAIN_MS = 5000;
/** All devices of the authority notice it at once, and one is enough: the one that made it goes first, if it is there. */
const OTHERS_WAIT_MS = [1000, 3000] as const;
/** With more copies in it, members could not hand on the change to those who have none. */
const MOST_WITH_AWAY = 64;
/** As long as somebody who has pressed a button goes on waiting. */
const KEY_WAIT_MS = 15_000;
const LOOK_AGAIN_MS = 250;

const unavailable = () => new Error('room authority is unavailable or changing epoch');

/** Moves the room to its next key, as only its authority can. */
export function createAuthorityRekey(
  context: Omit<SessionContext, 'host'>,
  needs: AuthorityRekeyNeeds,
): AuthorityRekey {
  const { roomId, device, clock, random } = context;
  const { authoritySk, expiresAt, keysByHand = false, directory, sync } = needs;
  const { state, membership, rivals } = needs.known;
  /** Its rekey was not confirmed. Some relay may have it all the same. */
  let unconfirmed: NextKey | null = null;
  /** By a person. What the device repeats by itself only keeps them waiting. */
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
      next: { epoch: current.epoch + 1, secret },
      recipients: recipients(new Set(members), order.scheduled === true),
      commit: true,
      // another device of the authority may have a clock that is ahead
      now: Math.max(nowSeconds(clock), began + 1),
      expiresAt,
    });
    const after = { secret, removed: [...removed], members, leftAt: event.created_at };
    return { event, toKeep: () => epochToKeepAfter(needs.known, after) };
  }

  /**
   * Whoever is away could ask for the key, but their list of rooms cannot: it would show nothing new until they open the room.
   * This device comes first: when no relay confirms the rekey and one has it all the same, its own copy brings it along.
   */
  function recipients(members: ReadonlySet<string>, isScheduled: boolean): readonly RekeyRecipient[] {
    const stays = ({ participant }: { readonly participant: string }) => members.has(participant);
    const present = needs.devices
      .present()
      .filter(stays)
      .map((known) => known.device);
    const away = directory
      .recent()
      .filter(stays)
      .map((known) => known.device);
    const others = new Set([...present, ...(isScheduled || !keysByHand ? away : [])]);
    others.delete(device);
    const most = isScheduled ? others.size : Math.max(present.length, MOST_WITH_AWAY);
    return [
      { device, credential: needs.credential() ?? undefined },
      ...Array.from([...others].slice(0, most), (each) => ({
        device: each,
        credential: directory.credentialFor(each) ?? undefined,
      })),
    ];
  }

  async function send(next: NextKey): Promise<void> {
    const { event, toKeep } = encode(next);
    rivals.made(event);
    // whoever has heard that the room is over has left it, and no later change may end it for the others
    if (!next.order.closed) unconfirmed = next;
    try {
      await needs.publish(event, toKeep);
    } catch (error) {
      // the relay may have given it back without a confirmation
      if (!state.at(next.current.epoch + 1).some(({ rekey }) => rekey?.id === event.id)) throw error;
    }
    sync.take(event);
    forgetUnconfirmed();
  }

  function forgetUnconfirmed(): void {
    wipe(unconfirmed?.secret);
    unconfirmed = null;
  }

  /** A session that has left no longer has the room's key, and whoever is behind has an old one. */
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

  /** What has to come before any other change. */
  function overdue(): NextKey | null {
    // some may have that key: another for the same epoch would part them from the rest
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
