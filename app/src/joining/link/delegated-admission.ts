import { isFiniteNumber, isHexKey, isRecord } from '../../../../lib/check.ts';
import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { readDelegationChain } from '../../../../lib/room/invitations/delegation.ts';
import type { DelegatedAdmission } from '../../../../lib/room/invitations/grant.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { isEpoch } from '../../../../lib/room/room-keys.ts';
import { readOrRemove, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

/** Where the admissions of group links stand, too: whoever forgets a room forgets them all. */
const keyOf = (invitation: RoomInvitation) => `quendle.admission-kept.v1.${deriveInvitationId(invitation)}`;

/** As long as the right to answer others holds that came with it. */
const LIFE_SECONDS = 12 * 60 * 60;

/** So that nobody has to let the same device in twice. Only for rooms that this device keeps. */
export function keepDelegatedAdmission(
  store: PersonStore,
  invitation: RoomInvitation,
  { secret, delegate, epoch }: DelegatedAdmission,
  now: number,
): void {
  const { delegateSk, chain } = delegate;
  const secrets = { roomSecret: toHex(secret), delegateSk: toHex(delegateSk), delegation: chain };
  writeRecord(store, keyOf(invitation), { ...secrets, epoch: epoch ?? 0, createdAt: now });
}

export const delegatedAdmission = (
  store: PersonStore,
  invitation: RoomInvitation,
  now: number,
): DelegatedAdmission | null =>
  readOrRemove(store, keyOf(invitation), (value) => {
    if (!isRecord(value) || !isFiniteNumber(value.createdAt) || value.createdAt + LIFE_SECONDS <= now) return null;
    const { roomSecret, delegateSk, delegation, epoch } = value;
    const chain = readDelegationChain(delegation);
    if (!isHexKey(roomSecret) || !isHexKey(delegateSk) || !chain || !isEpoch(epoch)) return null;
    return { secret: fromHex(roomSecret), delegate: { delegateSk: fromHex(delegateSk), chain }, epoch };
  });
