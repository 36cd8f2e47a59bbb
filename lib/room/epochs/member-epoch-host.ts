import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds, type Seconds } from '../../flow/clock.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { RecentMap } from '../../recent-map.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../kinds.ts';
import { deriveEpoch, type EpochKey, epochCommitment } from '../room-keys.ts';
import type { HandingOut } from './epoch-host.ts';
import { freshestCredential } from './introduction.ts';
import {
  decodeMemberEpochRequest,
  type EpochLink,
  encodeMemberEpochGrant,
  type MemberEpochRequest,
  MOST_EPOCHS_GRANTED,
} from './member-epoch-wire.ts';
import { decodeNewcomerNotice } from './newcomer-notice.ts';
import { isForgottenBefore } from './past-epochs.ts';
import { refusalOf } from './refusal.ts';
import { decodeRekeyNotice, peekRekeyEvent } from './rekey-reader.ts';
import { RequestRateLimiter } from './request-rate-limiter.ts';

export type MemberEpochHostOptions = HandingOut & {
  readonly authority: string;
  /** This member's own device key. */
  readonly deviceSk: Uint8Array;
  /** Null while this device cannot help, because it is behind itself or no longer in the room. */
  readonly current: () => { readonly epoch: number; readonly secret: Uint8Array } | null;
  /** The secret of an epoch after 0 that this device has left. */
  readonly secretAt: (epoch: number) => Uint8Array | null | undefined;
  /** The rekey that opened an epoch. */
  readonly rekeyAt: (epoch: number) => NostrEvent | null | undefined;
  /** Whether removed members have the current epoch as well. */
  readonly exposed?: (() => boolean) | undefined;
  /** The longest wait before an answer. */
  readonly jitterMs?: number | undefined;
};

const JITTER_MS = 1500;
const UNKNOWN_AGAIN_SECONDS = 60;
const CHANGE_AGAIN_SECONDS = 60 * 60;
const PART_AGAIN_SECONDS = 60;
const MOST_REMEMBERED = 256;

/**
 * Sends epochs to devices that missed them, as every member does. The members answer after different waits, and a member that
 * sees another one's answer holds back. Members never send refusals, because only the authority may refuse.
 */
export function hostMemberEpochs(options: MemberEpochHostOptions): { close(): void } {
  const { transport, clock, random, roomId, roomKey, authority, jitterMs = JITTER_MS, expiresAt } = options;
  const ownDevice = publicKeyOf(options.deviceSk);
  const taken = new RecentMap<string, true>(MOST_REMEMBERED);
  const ownGrants = new RecentMap<string, true>(MOST_REMEMBERED);
  /** By device and not by request, because a device asks with a new request each time. */
  const answeredByOthers = new RecentMap<string, true>(MOST_REMEMBERED);
  /** By device, the epoch that it had. */
  const heldBackFor = new RecentMap<string, number>(MOST_REMEMBERED);
  const unknownTold = new RequestRateLimiter({ perMinute: Number.POSITIVE_INFINITY, capacity: MOST_REMEMBERED });
  const changesShown = new RequestRateLimiter({ capacity: MOST_REMEMBERED });
  const partsGiven = new RequestRateLimiter({ capacity: MOST_REMEMBERED });
  const waits = new Set<() => void>();

  function take(event: NostrEvent): void {
    if (event.kind === KINDS.MEMBER_EPOCH_GRANT) {
      const device = tagValue(event, 'p');
      if (device && !ownGrants.has(event.id)) answeredByOthers.set(device, true);
      return;
    }
    if (event.pubkey === ownDevice || taken.has(event.id)) return;
    const now = nowSeconds(clock);
    const asking = decodeMemberEpochRequest(event, { ...options, now });
    if (!asking) return;
    // a device that lacks nothing may be known only to another member, and does not ask to be admitted
    if (!canHelp(asking)) {
      taken.set(event.id, true);
      return;
    }
    const refused = refusalOf(asking.participant, options);
    if (refused === 'unknown') {
      showLastChange(asking, now);
      // not marked as answered: the same request may be valid a moment later, when the person has been admitted
      if (unknownTold.allow(asking.participant, UNKNOWN_AGAIN_SECONDS, now)) options.onUnknown?.(asking);
      return;
    }
    taken.set(event.id, true);
    if (refused) return;

    answeredByOthers.delete(asking.device);
    const stop = clock.later(
      () => {
        waits.delete(stop);
        answer(asking);
      },
      // a member who has all that the device lacks goes first
      Math.floor(random() * jitterMs) + (hasAllAfter(asking.have) ? 0 : jitterMs),
    );
    waits.add(stop);
  }

  const canHelp = ({ have }: MemberEpochRequest): boolean => have < (options.current()?.epoch ?? 0);

  /**
   * Where relays have lost the last change of the key, a newcomer takes an earlier key for the present one. Once relays have the change
   * again, the newcomer's device sends nothing, and asks until a member has decided.
   */
  function showLastChange({ seen }: MemberEpochRequest, now: Seconds): void {
    const change = options.rekeyAt(options.current()?.epoch ?? 0);
    if (!change || seen?.includes(change.id) || !changesShown.allow(change.id, CHANGE_AGAIN_SECONDS, now)) return;
    transport.publish(change).catch(() => {}); // without it, the newcomer's device asks again later
  }

  function answer(asking: MemberEpochRequest): void {
    const { device, participant, request, have, seen } = asking;
    // holds back only once: when the other answer was useless, the device asks again for the same
    if (answeredByOthers.has(device) && heldBackFor.get(device) !== have) {
      heldBackFor.set(device, have);
      return;
    }
    heldBackFor.delete(device);
    if (refusalOf(participant, options)) return;
    const now = nowSeconds(clock);
    // earlier versions take only epochs that follow theirs
    const links = linksAfter(have) ?? (seen ? lastLinks(have, now) : []);
    if (links.length === 0) return;
    const credential = freshestCredential(asking, options.credentialFor(device), { roomId, now });
    const terms = { roomId, device, request, seen, credential, now, expiresAt };
    let given = links;
    let grant = encodeMemberEpochGrant({ ...terms, links: given });
    while (!grant && given.length > 1) {
      given = given.slice(0, -1);
      grant = encodeMemberEpochGrant({ ...terms, links: given });
    }
    // the device then asks for the rest, but older versions cannot use a part and ask for the same again
    const isUseless = !seen && given.length < links.length;
    if (!grant || (isUseless && !partsGiven.allow(`${device} ${have}`, PART_AGAIN_SECONDS, now))) return;
    ownGrants.set(grant.id, true);
    transport.publish(grant).catch(() => {}); // without the grant, the device asks again
  }

  /** The epochs from the device's own to the current one, or null when this device cannot prove one of them. */
  function linksAfter(have: number): EpochLink[] | null {
    const current = options.current();
    if (!current || have >= current.epoch || current.epoch - have > MOST_EPOCHS_GRANTED) return null;
    const links: EpochLink[] = [];
    for (let epoch = have + 1; epoch <= current.epoch; epoch++) {
      const link = linkTo(epoch);
      if (!link || !follows(link, links.at(-1))) return null;
      links.push(link);
    }
    const last = links.at(-1);
    return last && isPromised(last) ? links : null;
  }

  function linkTo(epoch: number): EpochLink | null {
    const current = options.current();
    const secret = epoch === current?.epoch ? current.secret : options.secretAt(epoch);
    const rekey = options.rekeyAt(epoch);
    return secret && rekey && peekRekeyEvent(rekey, { roomId, authority }) === epoch ? { epoch, secret, rekey } : null;
  }

  /**
   * For a device that lacks an epoch whose secret the members have forgotten: what it would get from the authority, the current epoch and
   * those of the last month. Empty when their rekeys have no notice for newcomers, and while removed members have the key, which a device
   * without the earlier keys cannot tell.
   */
  function lastLinks(have: number, now: Seconds): readonly EpochLink[] {
    const links: EpochLink[] = [];
    if (options.exposed?.()) return links;
    const newest = options.current()?.epoch ?? 0;
    let isWhole = false;
    for (let epoch = newest; epoch > have && !isWhole; epoch--) {
      const link = linkTo(epoch);
      if (!link || !decodeNewcomerNotice(link.rekey, { roomId, authority }, deriveEpoch(link))) break;
      if (!follows(links[0], link)) break;
      links.unshift(link);
      isWhole = isForgottenBefore({ epoch, at: link.rekey.created_at }, newest, now);
    }
    // the device refuses any that begin later
    return isWhole ? links : [];
  }

  function hasAllAfter(have: number): boolean {
    const { epoch: last = 0 } = options.current() ?? {};
    for (let epoch = have + 1; epoch < last; epoch++) if (!options.secretAt(epoch)) return false;
    return true;
  }

  /** Removed members may have given this device a key that lost to another, and it cannot tell when it lacks the one before. */
  const follows = (next: EpochLink | undefined, before: EpochLink | undefined): boolean =>
    !next || !before || decodeRekeyNotice(next.rekey, { roomId, authority }, deriveEpoch(before)) !== null;

  /** Of two rekeys for one epoch, this device may have followed the other one. The asking device would refuse its secret. */
  function isPromised({ epoch, secret, rekey }: EpochLink): boolean {
    const previous = keyOf(epoch - 1);
    if (!previous) return true; // the asking device has the key and checks this itself
    const notice = decodeRekeyNotice(rekey, { roomId, authority }, previous);
    return notice?.commit === epochCommitment(roomId, epoch, secret);
  }

  function keyOf(epoch: number): Pick<EpochKey, 'epoch' | 'key'> | null {
    if (epoch === 0) return { epoch, key: roomKey };
    const secret = options.secretAt(epoch);
    return secret ? deriveEpoch({ secret, epoch }) : null;
  }

  const filter = { kinds: [KINDS.MEMBER_EPOCH_REQUEST, KINDS.MEMBER_EPOCH_GRANT], '#d': [roomId] };
  const unsubscribe = transport.subscribe([filter], take);
  return {
    close() {
      unsubscribe();
      for (const stop of waits) stop();
      waits.clear();
    },
  };
}
