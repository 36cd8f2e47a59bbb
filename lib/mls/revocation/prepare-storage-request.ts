import type { PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import { mustHold } from '../rooms/room-error.ts';
import { withStorageJournal } from './membership-journal.ts';
import { recordRevocationObservations } from './observations.ts';
import { recoverStorageOutbox } from './recover-storage-outbox.ts';
import { type Asker, bindingFor, type StorageTarget, selectStorageRevocationTarget } from './storage-binding.ts';
import { bindStorageRequest, type Rebind } from './storage-requests.ts';

/** The group where the lost device was seen. */
type SeenIn = { readonly session: string; readonly members: readonly GroupMember[] };

/**
 * Notes a lost device, and the way on which the keeper of its home server will be asked about it. Gives the name of the request. What was
 * noted of it among requests that may go to relays comes along, and the request is refused where that is not certain to be the same.
 */
export async function prepareStorageRequest(
  turn: PersonaTransaction,
  asker: Asker,
  { session, members }: SeenIn,
  target: StorageTarget,
  now: number,
  rebind?: Rebind,
): Promise<string> {
  const lost = selectStorageRevocationTarget(asker, members, target, now);
  const binding = bindingFor(asker, session, lost, target);
  const { operation, sender, keeper } = binding;
  const recover = async () => mustHold(await recoverStorageOutbox(turn, operation), 'storage-outbox-recovery-fenced');
  await recover();
  await bindStorageRequest(turn, binding, rebind);
  // a request without a way before has one now
  await recover();
  await recordRevocationObservations(withStorageJournal(turn), { sender, keeper, session, members: [lost] }, now);
  return operation;
}
