import type { Seconds } from '../flow/clock.ts';
import { dateOfLastChange, recentPastEpochs } from '../room/epochs/past-epochs.ts';
import { deriveEpoch } from '../room/room-keys.ts';
import { createEpochState, type EpochState } from './epoch-state.ts';
import { createMembership, type Membership } from './membership.ts';
import { createRekeyLedger, type EpochConflict, type RekeyLedger } from './rekey-ledger.ts';
import { createRivalRekeys, type RivalRekeys } from './rival-rekeys.ts';
import type { KeptEpoch, KnownRoom } from './session-options.ts';

/** What this device knows of the room's keys, of their changes, and of the people who belong to the room. */
export type KnownEpochs = {
  readonly state: EpochState;
  readonly ledger: RekeyLedger;
  readonly rivals: RivalRekeys;
  readonly membership: Membership;
};

/** Continues from the epoch of this device's last visit, or from the room's own secret. */
export function resumeEpochs(
  { secret, epoch: kept }: Pick<KnownRoom, 'secret' | 'epoch'>,
  participant: string,
  onConflict: (conflict: EpochConflict) => void,
): KnownEpochs {
  const ledger = createRekeyLedger(onConflict);
  const state = createEpochState(kept && kept.epoch > 0 ? withFirstKey(kept, secret) : { epoch: 0, secret }, ledger);
  const membership = createMembership(participant);
  membership.remove(kept?.removed ?? []);
  membership.list(kept?.members ?? []);
  return { state, ledger, rivals: createRivalRekeys(ledger, state, membership), membership };
}

/** Earlier versions forgot the keys that the room had left a month ago. Its first one comes from the room's own secret. */
function withFirstKey(kept: KeptEpoch, secret: Uint8Array): KeptEpoch {
  const { id, key } = deriveEpoch({ epoch: 0, secret });
  const { past, left = [] } = kept;
  if (left.some((scope) => scope.id === id)) return kept;
  const leftAt = Math.min(...[...past, ...left].map((each) => each.leftAt));
  return { ...kept, left: [...left, { id, key, leftAt }] };
}

/** The state to keep for the next visit. */
export function epochToKeep({ state, membership }: KnownEpochs, now: Seconds): KeptEpoch {
  const { epoch, secret } = state.current;
  const counted = state.past().filter(({ lost }) => !lost);
  return {
    epoch,
    secret: secret.slice(),
    past: state.pastSecrets(dateOfLastChange(counted, now)),
    removed: [...membership.removed],
    members: membership.members(),
    left: [...state.past(), ...state.older()].map((scope) => ({ ...scope, key: scope.key.slice() })),
  };
}

/** The state to keep after a rekey that this device is about to make. */
export function epochToKeepAfter(
  { state, membership }: KnownEpochs,
  next: Pick<KeptEpoch, 'secret' | 'removed' | 'members'> & { readonly leftAt: Seconds },
): KeptEpoch {
  const { epoch, secret } = state.current;
  const { leftAt } = next;
  return {
    epoch: epoch + 1,
    secret: next.secret.slice(),
    past: recentPastEpochs([{ epoch, secret: secret.slice(), leftAt }, ...state.pastSecrets(leftAt)], leftAt),
    removed: [...new Set([...membership.removed, ...next.removed])],
    members: next.members,
  };
}
