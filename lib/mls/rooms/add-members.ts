/*
 * Proposes to add one device to a room, and notes the proposal as a pending add in the room's
 * record. The work runs as a room step inside the admission gate of that device: `take` makes the
 * checks and creates the add, and `keep` then ties it to the commit found in the outbound
 * messages. A check that fails throws before the session is asked to add anything.
 */
import type { Capability } from '../engine/types.ts';
import { checkRegistrationReceipt, LONGEST_REGISTRATION_SECONDS } from '../formats/package-registration.ts';
import { withDeviceAdmissionGate } from './admission-gate.ts';
import { mustBeAdmin, mustBeUncompromised } from './guards.ts';
import { commitIn, proposeAdds } from './pending-adds.ts';
import { type OpenRoom, type RoomCall, type RoomCalls, withValue } from './room-calls.ts';
import { MlsRoomError, mustHold } from './room-error.ts';
import { withPackages } from './room-record.ts';
import type { DriverOutcome, StepReport } from './types.ts';

/** Proposes to let in one device. `receipt` is the home server's word that it keeps the Welcome for it. */
export async function addCapability(
  rooms: RoomCalls,
  call: RoomCall,
  id: string,
  capability: Capability,
  receipt: Uint8Array,
): Promise<DriverOutcome<StepReport>> {
  const { info } = capability;
  const propose = () =>
    rooms.step(call, id, {
      async take(room, view) {
        await mustBeUncompromised(rooms, view, call.persona, room);
        const refusal = await rooms.lostDeviceRefusal(view, call.persona, info);
        if (refusal) throw new MlsRoomError(refusal);
        mustBeAdmin(room.session.getCurrentAdminRolesV1());
        mustBeGoodRoute(room, info, receipt, rooms.now());
        return room.session.add(rooms.now(), [capability]);
      },
      // The pending add is stored with its commit and generation, so without a commit there is
      // nothing to tie it to and the step throws.
      keep(record, { generation }, { outbound }) {
        const commit = commitIn(outbound);
        if (!commit) throw new Error('Add proposal has no exact commit slot');
        const pendingAdds = proposeAdds(record.pendingAdds ?? [], [info], commit, generation);
        return { ...withPackages(record, [info.route]), pendingAdds };
      },
    });
  // The gate is held around the whole step, so the check for lost devices and the add itself
  // happen under the same hold.
  const result = await withDeviceAdmissionGate(rooms.lock, [info.device], 'shared', propose);
  return withValue(result, ({ step: _, ...report }) => report);
}

function mustBeGoodRoute(
  { session, record }: OpenRoom,
  { route, bindingExpiresAt, credentialExpiresAt }: Capability['info'],
  receipt: Uint8Array,
  now: number,
): void {
  const { homeBox, installation } = record.binding;
  // The route has to end after now, and at most the longest registration time from now: an end
  // equal to now fails, one exactly at the limit passes. Its Welcome mailbox may not be on the
  // session's watch list already.
  const isGood =
    route.homeBox === homeBox &&
    route.expiresAt > now &&
    route.expiresAt <= now + LONGEST_REGISTRATION_SECONDS &&
    bindingExpiresAt > now &&
    credentialExpiresAt > now &&
    !session.watchList.some(({ mailbox }) => mailbox === route.welcomeMailbox);
  mustHold(isGood && installation !== null, 'invalid-package-route');
  const { packageId, welcomeMailbox, expiresAt } = route;
  try {
    // The receipt is held against the route's own values and this room's home server and
    // installation, so one given for another package or end time does not fit. Whatever the check
    // throws, the caller sees the same refusal as for a bad route.
    checkRegistrationReceipt(receipt, { node: homeBox, installation, packageId, welcomeMailbox, expiresAt }, now);
  } catch {
    throw new MlsRoomError('invalid-package-route');
  }
}
