import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { verifyDeviceCredential } from '../credentials/device-credential.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../kinds.ts';
import type { EpochKey } from '../room-keys.ts';
import type { EpochAskerOptions, OtherWay } from './epoch-asker.ts';
import { decodeMemberEpochGrant, encodeMemberEpochRequest } from './member-epoch-wire.ts';
import { peekRekeyEvent } from './rekey-reader.ts';

export type MemberEpochAskerOptions = EpochAskerOptions & {
  /** The epoch from which the answers have to lead on. */
  readonly current: () => EpochKey;
  /** The highest epoch that is known to exist, or 0. */
  readonly expected: () => number;
  readonly removed: () => Iterable<string>;
};

const ASK_AGAIN_MS = 4000;
/** Relays that have not answered by then hold nobody up any longer. */
const STORED_REKEYS_WAIT_MS = 1500;
const MOST_REQUESTS = 16;

/**
 * Asks every member for the epochs after the current one. Gives what `requestRoomEpoch` takes as `members`. Throws when this
 * device has no good credential to show.
 */
export function requestMemberEpochs(options: MemberEpochAskerOptions): OtherWay {
  const { transport, clock, roomId, authority, deviceSk, credential } = options;
  const check = verifyDeviceCredential(credential, { roomId, now: nowSeconds(clock) });
  if (!check.ok) throw new Error(`device credential refused: ${check.reason}`);
  const { participant } = check;

  return (wait) => {
    let newest = 0;
    let asking = false;
    const requests: string[] = [];
    const expected = () => Math.max(newest, options.expected());

    const send = () => {
      const have = options.current().epoch;
      const request = encodeMemberEpochRequest({ ...options, have, now: nowSeconds(clock) });
      requests.push(request.id);
      if (requests.length > MOST_REQUESTS) requests.shift();
      return transport.publish(request);
    };
    const begin = () => {
      if (asking) return;
      asking = true;
      wait.send(send, ASK_AGAIN_MS);
    };

    const grants = { kinds: [KINDS.MEMBER_EPOCH_GRANT], '#d': [roomId], '#p': [publicKeyOf(deviceSk)] };
    wait.subscribe(transport, [grants], (event) => {
      const grant = decodeMemberEpochGrant(event, {
        roomId,
        authority,
        participant,
        deviceSk,
        sealSks: options.sealSks(),
        requests,
        current: options.current(),
        removed: options.removed(),
        expected: expected(),
        now: nowSeconds(clock),
      });
      if (grant) wait.answer(grant);
    });

    // a member that missed the latest rekey must not keep this device behind, so those come first
    const rekeys = { kinds: [KINDS.ROOM_REKEY], authors: [authority], '#d': [roomId] };
    const note = (epoch: number | null) => {
      newest = Math.max(newest, epoch ?? 0);
    };
    wait.subscribe(transport, [rekeys], (event) => note(peekRekeyEvent(event, { roomId, authority })), begin);
    wait.onClose(clock.later(begin, STORED_REKEYS_WAIT_MS));
  };
}
