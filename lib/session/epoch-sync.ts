import type { ArchivePort } from '../chat/archive-port.ts';
import { wipe } from '../crypto/bytes.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import type { EpochGrant } from '../room/epochs/epoch-request-wire.ts';
import { decodeNewcomerNotice } from '../room/epochs/newcomer-notice.ts';
import {
  decodeRekeyEvent,
  decodeRekeyNotice,
  peekRekeyEvent,
  type RekeyNotice,
  type RekeySource,
} from '../room/epochs/rekey-reader.ts';
import { firstRekey } from '../room/epochs/repeated-rekey.ts';
import { EpochRefusedError } from '../room/errors.ts';
import { constantTimeHexEquals } from '../room/hex.ts';
import { epochCommitment } from '../room/room-keys.ts';
import type { EpochExchange } from './epoch-exchange.ts';
import type { EpochStanding, HeldEpoch } from './epoch-state.ts';
import type { KnownEpochs } from './kept-epochs.ts';
import type { NewerKeys } from './newer-keys.ts';
import { expirationOf, type SeenRekey } from './rekey-ledger.ts';
import { createRekeyLine } from './rekey-line.ts';
import type { DeviceKeys } from './seal-secrets.ts';
import type { SessionContext } from './session-context.ts';
import type { EpochWaiting, RoomExit, SessionEvents } from './session-options.ts';

export type EpochSyncNeeds = {
  readonly transport: Pick<Transport, 'subscribe' | 'connected' | 'onConnection'>;
  readonly archive: ArchivePort;
  /** The only key that may rekey the room. */
  readonly authority: string;
  readonly participant: string;
  readonly device: DeviceKeys;
  readonly known: KnownEpochs;
  /** An epoch that the room is known to have reached. */
  readonly expected: number;
  /** Asks all devices that may have the present epoch. Without it, this device follows only what it can open by itself. */
  readonly ask?: EpochExchange['ask'] | undefined;
  /** Asks now and then whether other members have a newer key, though relays show none. */
  readonly lookForNewer?: NewerKeys['look'] | undefined;
  /** The room has a new key, or other people were removed. */
  onMoved(): void;
  onStanding(standing: EpochStanding): void;
  readonly on: Pick<SessionEvents, 'waiting' | 'gap' | 'removed' | 'closed'>;
};

export type EpochSync = {
  readonly standing: EpochStanding;
  /** Collects rekeys. Resolves when the archive and the relays have returned their rekeys, or take too long. */
  listen(): Promise<void>;
  /** From then on this device follows the room's rekeys. `grant` is the first epoch, when it was requested before. */
  follow(grant?: EpochGrant): void;
  /** Takes a rekey that this device has just made. */
  take(rekey: NostrEvent): void;
  /**
   * Checks whether relays withheld a rekey from this device, or others have a key that it lacks. The device may still send
   * meanwhile. Returns whether the relays have answered.
   */
  askAgain(): Promise<boolean>;
  /** The account of the room's keeper knows of these removals. One that the room has not told means that it has a newer key. */
  missedRemovals(people: readonly string[]): void;
  close(): void;
};

const ASK_AGAIN_MS = 5000;

/** Keeps this device at the room's present key. */
export function createEpochSync(
  { clock, roomId, signal }: Pick<SessionContext, 'clock' | 'roomId' | 'signal'>,
  needs: EpochSyncNeeds,
): EpochSync {
  const { authority, participant, device, on } = needs;
  const { state, ledger, membership, rivals } = needs.known;
  // the transport has checked the signatures, and the archive keeps only checked events
  const source: RekeySource = { roomId, authority, verify: () => true };
  let standing: EpochStanding = 'unknown';
  let isFollowing = false;
  let asking: AbortController | null = null;
  let waiting: EpochWaiting | null = null;
  let stopRetry = () => {};
  let told = fingerprint();
  let { expected } = needs;
  /** Each counts once: another device of the keeper may not know of the removal either, and its answer has to do. */
  const missed = new Set<string>();
  const line = createRekeyLine(
    { clock, roomId, signal },
    {
      transport: needs.transport,
      archive: needs.archive,
      authority,
      dateOf: ledger.dateOf,
      epoch: () => state.current.epoch,
      onRekey: take,
      // earlier versions kept repetitions as they came
      onKept: (event) => void collect(firstRekey(event)),
    },
  );
  const stopHearing = needs.transport.onConnection?.(reconnected);

  /** Changes with everything that the rest of the session has to know. */
  function fingerprint(): string {
    const past = state.past().map(({ id, leftAt, lost }) => [id, leftAt, lost]);
    const [next] = ledger.ahead(state.current);
    const lost = rivals.lostRemoval();
    return JSON.stringify([state.current.id, past, next?.event.id, membership.removed.size, lost?.event.id]);
  }

  function stand(next: EpochStanding): void {
    if (standing === next) return;
    standing = next;
    needs.onStanding(next);
  }

  function wait(why: EpochWaiting | null): void {
    if (waiting === why) return;
    waiting = why;
    on.waiting?.(why !== null, why ?? 'unanswered');
  }

  function follow(): void {
    if (advance()) void catchUp();
  }

  /** Opens all rekeys that can be opened. Returns whether other devices have to help. */
  function advance(): boolean {
    if (!isFollowing || standing === 'out' || signal.aborted) return false;
    for (const rekey of ledger.sealed()) {
      const exit = open(rekey);
      if (exit) {
        leave(exit);
        return false;
      }
    }
    rivals.settle();
    if (membership.removed.has(participant)) {
      leave({ reason: 'removed', epoch: state.current.epoch });
      return false;
    }
    // a device that is behind sends nothing more under the old key, not even news of the change
    if (isBehind()) stand('behind');
    if (told !== fingerprint()) {
      told = fingerprint();
      needs.onMoved();
      if (signal.aborted) return false; // the listener may leave the room at once
    }
    if (isBehind()) return true;
    if (rivals.lostRemoval()) {
      if (waiting !== 'exposed') wait(null);
      stand('exposed');
      return true;
    }
    wait(null);
    if (!isInDoubt()) endAsking();
    stand('current');
    lookForNewer();
    return false;
  }

  const isBehind = () =>
    expected > state.current.epoch || ledger.ahead(state.current).length > 0 || (isInDoubt() && !hasEpochBefore());

  /** Other devices may have another key, which counts before this one. */
  const isInDoubt = () => ledger.unread(state.current).length > 0;
  /** Without it, this device cannot read whom the other key shuts out. One of them may have given it this one. */
  const hasEpochBefore = () => state.at(state.current.epoch - 1).length > 0;

  function open(rekey: SeenRekey): RoomExit | null {
    const { epoch, event } = rekey;
    for (const after of state.at(epoch - 1)) {
      const notice = decodeRekeyNotice(event, source, after);
      if (notice) return enter(rekey, notice, after);
    }
    for (const held of state.at(epoch)) {
      const notice = readLate(event, held);
      if (notice?.commit !== epochCommitment(roomId, epoch, held.secret)) continue;
      membership.remove([...(notice.removedBefore ?? []), ...notice.removed]);
      // members could not repeat what was lost, and would only fall silent
      if (device.authoritySk && state.at(epoch - 1).length > 0) rivals.branched(event);
      state.recognise(held, event, null, nowSeconds(clock));
      ledger.open({ epoch, event, notice }, false);
    }
    return null;
  }

  /** The secret before this epoch is gone, or was never here. Each device still has the room's first key. */
  function readLate(event: NostrEvent, held: HeldEpoch): RekeyNotice | null {
    const first = held.epoch === 1 ? state.find(roomId) : null;
    return first
      ? decodeRekeyNotice(event, source, { epoch: 0, key: first.key })
      : decodeNewcomerNotice(event, source, held);
  }

  /** What a rekey says of people and of the room's end is valid, also when another rekey for the same epoch counts. */
  function enter(rekey: SeenRekey, notice: RekeyNotice, after: HeldEpoch): RoomExit | null {
    const { event, epoch } = rekey;
    const { removed, closed, by, destruct, commit } = notice;
    if (closed) return { reason: 'closed', epoch, by, destruct };
    membership.remove(removed);
    if (removed.includes(participant)) return { reason: 'removed', epoch, by };

    const isPromised = (secret: Uint8Array) =>
      commit !== undefined && constantTimeHexEquals(commit, epochCommitment(roomId, epoch, secret));
    const held = state.at(epoch).find(({ secret }) => isPromised(secret));
    if (held) {
      state.recognise(held, event, after, nowSeconds(clock));
      ledger.open({ epoch, event, notice }, false);
      return null;
    }
    // only now, because looking for the own copy may take a try with each of 128 keys
    const secret = ownCopy(event, after);
    const isSound = secret !== undefined && (commit === undefined || isPromised(secret));
    if (isSound) state.hold({ epoch, secret, rekey: event, after, now: nowSeconds(clock) });
    wipe(secret);
    ledger.open({ epoch, event, notice }, !isSound);
    return null;
  }

  function ownCopy(event: NostrEvent, after: HeldEpoch): Uint8Array | undefined {
    for (const deviceSk of [device.deviceSk, ...(device.otherSks ?? [])]) {
      const secret = decodeRekeyEvent(event, source, after, deviceSk, device.sealSks())?.secret;
      if (secret) return secret;
    }
    return device.authoritySk && decodeRekeyEvent(event, source, after, device.authoritySk)?.secret;
  }

  async function catchUp(): Promise<void> {
    if (asking || !needs.ask) return;
    stopRetry();
    const before = state.current;
    const question = new AbortController();
    asking = question;
    let why: EpochWaiting = 'unanswered';
    try {
      await needs.ask(question.signal, () => isBehind() && wait('unknown'), helps);
    } catch (error) {
      const refused = error instanceof EpochRefusedError ? error.refused : 'unanswered';
      if (refused === 'closed' || refused === 'removed') {
        if (asking === question) leave({ reason: refused, epoch: before.epoch });
        return;
      }
      why = refused;
    }
    // a rekey may have helped in the meantime
    if (asking !== question) return;
    asking = null;
    if (!advance()) return;
    if (state.current !== before) return catchUp();
    wait(isBehind() ? why : 'exposed');
    stopRetry = clock.later(follow, ASK_AGAIN_MS);
  }

  /** Returns whether the device needs no other answer to this question. After a part of the way, it asks for the rest at once. */
  function helps(grant: EpochGrant): boolean {
    const before = state.current;
    hold(grant);
    return (!advance() && !isInDoubt()) || state.current !== before;
  }

  function hold({ epoch, secret, removed, members, passed, rekeys }: EpochGrant): void {
    const from = state.current.epoch;
    // only the authority can lower the number: the member who admitted this device could have named any, and would lock it out
    // for good
    if (!rekeys) expected = Math.min(expected, epoch);
    // one device of the authority may not know yet whom another one has removed, and members may hand on only a part of the way
    if (epoch < (rekeys ? from : Math.max(from, expected, ledger.newest))) return;
    membership.remove(removed);
    for (const event of rekeys ?? []) {
      const rekey = firstRekey(event);
      if (note(rekey)) needs.archive.keep(rekey);
    }
    const now = nowSeconds(clock);
    const held = secret ? state.hold({ epoch, secret, past: passed, now }) : state.current;
    // the rekeys in a member's answer say who belongs to the room
    if (!rekeys) rivals.given({ key: held, removed, members });
    if (!secret) return;
    if (lacksBetween(from, epoch)) on.gap?.({ from, to: epoch, at: now });
    // the new keys show which epochs the known rekeys ended
    ledger.seal();
  }

  function lacksBetween(from: number, to: number): boolean {
    for (let epoch = from + 1; epoch < to; epoch++) if (state.at(epoch).length === 0) return true;
    return false;
  }

  function leave(exit: RoomExit): void {
    if (exit.reason === 'removed') membership.remove([participant]);
    endAsking();
    wait(null);
    stand('out');
    on[exit.reason]?.(exit);
  }

  function endAsking(): void {
    stopRetry();
    const question = asking;
    asking = null;
    question?.abort();
  }

  /** Called when the connection is back. Waiting events are sent now, and the room may have changed its key meanwhile. */
  function reconnected(): void {
    if (!needs.transport.connected || !isFollowing || standing !== 'current') return;
    isFollowing = false;
    stand('unknown');
    void line.listen().then(() => begin());
  }

  function begin(grant?: EpochGrant): void {
    if (signal.aborted) return;
    isFollowing = true;
    if (grant) hold(grant);
    follow();
  }

  function lookForNewer(): void {
    if (standing !== 'current') return;
    needs.lookForNewer?.((given) => {
      hold(given);
      follow();
    });
  }

  function note(event: NostrEvent): boolean {
    const epoch = peekRekeyEvent(event, source);
    return epoch !== null && ledger.add({ epoch, event });
  }

  function collect(event: NostrEvent): boolean {
    const isNews = note(event);
    if (isNews) follow();
    return isNews;
  }

  function take(event: NostrEvent): void {
    const rekey = firstRekey(event);
    if (collect(rekey)) needs.archive.keep(rekey);
    ledger.keptUntil(rekey, expirationOf(event));
  }

  return {
    get standing() {
      return standing;
    },
    listen: line.listen,
    follow: begin,
    take,
    async askAgain() {
      if (standing === 'unknown' || standing === 'out') return false;
      const answer = line.askAgain();
      if (isInDoubt()) void catchUp();
      lookForNewer();
      return answer;
    },
    missedRemovals(people) {
      const unheard = people.filter((person) => !membership.removed.has(person) && !missed.has(person));
      if (unheard.length === 0) return;
      for (const person of unheard) missed.add(person);
      expected = Math.max(expected, state.current.epoch + 1);
      follow();
    },
    close() {
      isFollowing = false;
      endAsking();
      line.close();
      stopHearing?.();
    },
  };
}
