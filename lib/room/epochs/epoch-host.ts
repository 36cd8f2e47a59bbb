import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds, type Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { RecentMap } from '../../recent-map.ts';
import type { RoomPolicy } from '../access/room-policy.ts';
import { publishNow } from '../asking/publish-now.ts';
import type { Expiry } from '../events/expiration.ts';
import { KINDS } from '../kinds.ts';
import { isTimely } from './epoch-fields.ts';
import { decodeEpochRequest, type EpochGrant, encodeEpochGrant } from './epoch-request-wire.ts';
import { type AskingDevice, freshestCredential } from './introduction.ts';
import { type PastEpoch, recentPastEpochs } from './past-epochs.ts';
import { type RoomDoor, refusalOf } from './refusal.ts';
import { RequestRateLimiter } from './request-rate-limiter.ts';

/** What the authority and the members both need to hand out epochs. */
export type HandingOut = RoomDoor & {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  readonly random: () => number;
  readonly roomId: string;
  readonly roomKey: Uint8Array;
  readonly policy?: RoomPolicy | undefined;
  /** The latest known credential of a device. */
  readonly credentialFor: (device: string) => NostrEvent | null | undefined;
  /** A person asks who has not been admitted yet. Called at most once a minute for each person. */
  readonly onUnknown?: ((asking: AskingDevice) => void) | undefined;
  readonly expiresAt?: Expiry | undefined;
};

export type EpochHostOptions = HandingOut & {
  readonly authoritySk: Uint8Array;
  readonly legacyParticipants?: ReadonlySet<string> | undefined;
  readonly current: () => Pick<EpochGrant, 'epoch' | 'secret'>;
  readonly members?: (() => readonly string[]) | undefined;
  readonly past?: (() => readonly PastEpoch[]) | undefined;
  /** Only admitted people get an answer. Others do not even learn that the authority is online. */
  readonly membersOnly?: boolean | undefined;
  /** Each answer is sealed by a key that is thrown away afterwards. Boards cannot read such answers. */
  readonly oneTimeSender?: boolean | undefined;
  /** The shortest and the longest wait before an answer. [0, 0] for rooms whose devices may not speak before it arrives. */
  readonly replyDelayMs?: readonly [number, number] | undefined;
};

/** A random wait, so that relays cannot recognise the room's keeper by the speed of the answers. */
const REPLY_DELAY_MS = [500, 2000] as const;
const SEND_AGAIN_MS = 5000;
const REFUSE_AGAIN_SECONDS = 3600;
const UNKNOWN_AGAIN_SECONDS = 60;
const MOST_REMEMBERED = 256;

/** The filter for requests of devices to their room's authority. */
export const epochRequests = (roomId: string, authority: string) => ({
  kinds: [KINDS.EPOCH_REQUEST],
  '#d': [roomId],
  '#p': [authority],
});

/** As the room's authority, sends the current epoch to devices that missed it. */
export function hostRoomEpoch(options: EpochHostOptions): { close(): void } {
  const { transport, clock, random, roomId, authoritySk, oneTimeSender, expiresAt } = options;
  const [shortest, longest] = options.replyDelayMs ?? REPLY_DELAY_MS;
  /** Requests that need no further answer, and those whose answer is due. */
  const answered = new RecentMap<string, true>(MOST_REMEMBERED);
  const pending = new Map<string, () => void>();
  /** Requests that were refused as unknown. They get a grant once the person has been admitted. */
  const refusedAsUnknown = new RecentMap<string, true>(MOST_REMEMBERED);
  const refusals = new RequestRateLimiter();
  const unknownTold = new RequestRateLimiter({ perMinute: Number.POSITIVE_INFINITY, capacity: MOST_REMEMBERED });

  let isClosed = false;

  function take(event: NostrEvent): void {
    if (answered.has(event.id) || pending.has(event.id)) return;
    const asking = decodeEpochRequest(event, { ...options, now: nowSeconds(clock) });
    if (!asking) return;
    if (pending.size >= MOST_REMEMBERED) return;
    answerAfter(Math.floor(shortest + random() * (longest - shortest)), event, asking);
  }

  function answerAfter(milliseconds: number, event: NostrEvent, asking: AskingDevice): void {
    const answerNow = () => {
      pending.delete(event.id);
      void reply(event, asking);
    };
    pending.set(event.id, clock.later(answerNow, milliseconds));
  }

  async function reply(event: NostrEvent, asking: AskingDevice): Promise<void> {
    const { participant, request } = asking;
    const now = nowSeconds(clock);
    const refused = refusalOf(participant, options);
    if (options.membersOnly && (refused || !options.known(participant))) return;
    const done = refused === 'unknown' ? refusedAsUnknown : answered;
    if (done.has(request)) return;
    done.set(request, true);

    if (refused === 'unknown' && unknownTold.allow(participant, UNKNOWN_AGAIN_SECONDS, now))
      options.onUnknown?.(asking);
    if (!refused) {
      unknownTold.forget(participant);
      refusals.forget(participant);
    }
    const gap = refused === 'unknown' ? UNKNOWN_AGAIN_SECONDS : REFUSE_AGAIN_SECONDS;
    if (refused && !refusals.allow(participant, gap, now)) return;
    try {
      const answer = refused ? { refused } : grantNow(now);
      const credential = freshestCredential(asking, options.credentialFor(asking.device), { roomId, now });
      const { device } = asking;
      const grant = encodeEpochGrant({
        roomId,
        authoritySk,
        device,
        request,
        answer,
        credential,
        oneTimeSender,
        now,
        expiresAt,
      });
      await publishNow(transport, grant);
    } catch (error) {
      console.warn('room authority: an answer did not go out:', error);
      done.delete(request);
      refusals.forget(participant);
      // the device may repeat its request, but relays pass each event on only once, so no reminder arrives
      if (!isClosed && isTimely(event, nowSeconds(clock))) answerAfter(SEND_AGAIN_MS, event, asking);
    }
  }

  function grantNow(now: Seconds): EpochGrant {
    const { epoch, secret } = options.current();
    const before = (options.past?.() ?? []).filter((past) => past.epoch > 0 && past.epoch < epoch);
    return {
      epoch,
      secret,
      removed: [...options.removed()],
      members: options.members?.() ?? null,
      passed: recentPastEpochs(before, now),
    };
  }

  const unsubscribe = transport.subscribe([epochRequests(roomId, publicKeyOf(authoritySk))], take);
  return {
    close() {
      isClosed = true;
      unsubscribe();
      for (const callOff of pending.values()) callOff();
      pending.clear();
    },
  };
}
