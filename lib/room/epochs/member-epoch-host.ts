import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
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
import { refusalOf } from './refusal.ts';
import { decodeRekeyNotice, peekRekeyEvent } from './rekey-reader.ts';
import { RequestRateLimiter } from './request-rate-limiter.ts';

export type MemberEpochHostOptions = HandingOut & {
  readonly authority: string;
  /** This member's own. */
  readonly deviceSk: Uint8Array;
  /** Null while this device has nothing to give: it is behind itself, or out of the room. */
  readonly current: () => { readonly epoch: number; readonly secret: Uint8Array } | null;
  /** Of an epoch after 0 that this device has left. */
  readonly secretAt: (epoch: number) => Uint8Array | null | undefined;
  /** The rekey that opened an epoch. */
  readonly rekeyAt: (epoch: number) => NostrEvent | null | undefined;
  /** The longest wait before an answer. */
  readonly jitterMs?: number | undefined;
};

const JITTER_MS = 1500;
const UNKNOWN_AGAIN_SECONDS = 60;
const PART_AGAIN_SECONDS = 60;
const MOST_REMEMBERED = 256;

/**
 * Hands epochs on to devices that missed them, as every member does. The members answer after different waits, and those who
 * see another one's answer hold back. Nobody is refused aloud: that is for the authority to say.
 */
export function hostMemberEpochs(options: MemberEpochHostOptions): { close(): void } {
  const { transport, clock, random, roomId, roomKey, authority, jitterMs = JITTER_MS, expiresAt } = options;
  const ownDevice = publicKeyOf(options.deviceSk);
  const taken = new RecentMap<string, true>(MOST_REMEMBERED);
  const ownGrants = new RecentMap<string, true>(MOST_REMEMBERED);
  /** Devices, not requests: a device asks with a new request each time. */
  const answeredByOthers = new RecentMap<string, true>(MOST_REMEMBERED);
  const heldBackFor = new RecentMap<string, true>(MOST_REMEMBERED);
  const unknownTold = new RequestRateLimiter({ perMinute: Number.POSITIVE_INFINITY, capacity: MOST_REMEMBERED });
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
    // whoever lacks nothing may be known to another member alone, and asks nobody to let them in
    if (!canHelp(asking)) {
      taken.set(event.id, true);
      return;
    }
    const refused = refusalOf(asking.participant, options);
    if (refused === 'unknown') {
      // not taken: the same request may count a moment later, when somebody has let the person in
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
      Math.floor(random() * jitterMs),
    );
    waits.add(stop);
  }

  const canHelp = ({ have }: MemberEpochRequest): boolean => have < (options.current()?.epoch ?? 0);

  function answer(asking: MemberEpochRequest): void {
    const { device, participant, request } = asking;
    // once only: the other answer may have been of no use, and then the device asks again
    if (answeredByOthers.has(device) && !heldBackFor.has(device)) {
      heldBackFor.set(device, true);
      return;
    }
    heldBackFor.delete(device);
    const links = refusalOf(participant, options) ? null : linksAfter(asking.have);
    if (!links) return;
    const now = nowSeconds(clock);
    const credential = freshestCredential(asking, options.credentialFor(device), { roomId, now });
    const terms = { roomId, device, request, credential, now, expiresAt };
    let given = links;
    let grant = encodeMemberEpochGrant({ ...terms, links: given });
    while (!grant && given.length > 1) {
      given = given.slice(0, -1);
      grant = encodeMemberEpochGrant({ ...terms, links: given });
    }
    // the device asks for the rest from there, but older versions have no use for a part and ask for the same again
    const isPart = given.length < links.length;
    if (!grant || (isPart && !partsGiven.allow(`${device} ${asking.have}`, PART_AGAIN_SECONDS, now))) return;
    ownGrants.set(grant.id, true);
    transport.publish(grant).catch(() => {}); // without it the device asks again
  }

  /** From the epoch that the device has to the current one, or null when this device cannot prove one of them. */
  function linksAfter(have: number): EpochLink[] | null {
    const current = options.current();
    if (!current || have >= current.epoch || current.epoch - have > MOST_EPOCHS_GRANTED) return null;
    const links: EpochLink[] = [];
    for (let epoch = have + 1; epoch <= current.epoch; epoch++) {
      const secret = epoch === current.epoch ? current.secret : options.secretAt(epoch);
      const rekey = options.rekeyAt(epoch);
      if (!secret || !rekey || peekRekeyEvent(rekey, { roomId, authority }) !== epoch) return null;
      links.push({ epoch, secret, rekey });
    }
    const last = links.at(-1);
    return last && isPromised(last) ? links : null;
  }

  /** Of two rekeys for one epoch this device may have followed the other. The one who asks would refuse the secret. */
  function isPromised({ epoch, secret, rekey }: EpochLink): boolean {
    const previous = keyOf(epoch - 1);
    if (!previous) return true; // the device that asks has the key, and looks for itself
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
