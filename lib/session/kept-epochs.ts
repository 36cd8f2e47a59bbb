import { createEpochState, type EpochState } from './epoch-state.ts';
import type { Membership } from './membership.ts';
import type { RekeyLedger } from './rekey-ledger.ts';
import type { KeptEpoch } from './session-options.ts';

/** Goes on from where this device stood on its last visit, or from the room's own secret. */
export function resumeEpochs(
  secret: Uint8Array,
  kept: KeptEpoch | undefined,
  membership: Membership,
  ledger: RekeyLedger,
): EpochState {
  const state = createEpochState(kept && kept.epoch > 0 ? kept : { epoch: 0, secret }, ledger);
  membership.remove(kept?.removed ?? []);
  membership.list(kept?.members ?? []);
  return state;
}

/** What to keep for the next visit. `now` in whole seconds. */
export function epochToKeep(state: EpochState, membership: Membership, now: number): KeptEpoch {
  const { epoch, secret } = state.current;
  return {
    epoch,
    secret: secret.slice(),
    past: state.pastSecrets(now),
    removed: [...membership.removed],
    members: membership.members(),
  };
}
