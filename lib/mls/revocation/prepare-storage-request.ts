import type { PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import { mustHold } from '../rooms/room-error.ts';
import { readMembershipJournal, withStorageJournal } from './membership-journal.ts';
import { recordRevocationObservations } from './observations.ts';
import { type Asker, bindingFor, type StorageTarget, selectStorageRevocationTarget } from './storage-binding.ts';
import { bindStorageRequest, type Rebind } from './storage-requests.ts';

/** The group where the lost device was seen. */
type SeenIn = { readonly session: string; readonly members: readonly GroupMember[] };

/**
 * Notes a lost device, and the way on which the keeper of its home server will be asked about it. Gives the name of the request. One
 * that may already have gone to relays can't become private any more, and is refused.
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
  const { requests, standalone } = await readMembershipJournal(turn);
  const isPublic = [...requests, ...(standalone?.observations ?? [])].some((each) => each.operation === operation);
  mustHold(!isPublic, 'storage-outbox-recovery-fenced');
  await bindStorageRequest(turn, binding, rebind);
  await recordRevocationObservations(withStorageJournal(turn), { sender, keeper, session, members: [lost] }, now);
  return operation;
}
