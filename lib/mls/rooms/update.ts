import { pending } from '../custody/witnessed-coordinator.ts';
import type { AskConsent } from '../vault/consent.ts';
import { type RoomCalls, withValue } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import type { DriverOutcome, RoomCustody, StepReport } from './types.ts';

export interface RoomUpdating {
  /** Lets this device hold its leaf until `expiresAt`, by what the person says of it now. */
  update(
    custody: RoomCustody,
    session: string,
    expiresAt: number,
    approve: AskConsent,
  ): Promise<DriverOutcome<StepReport>>;
}

export const createRoomUpdating = (rooms: RoomCalls): RoomUpdating => ({
  update: (custody, id, expiresAt, approve) =>
    rooms.call(
      custody,
      async (call) => {
        const { device, credential } = await rooms.device(call);
        const prepared = await rooms.look(call, id, ({ session, record: { binding } }) => {
          mustHold(binding.installation !== null, 'not-joined');
          const { homeBox } = binding;
          const terms = { credential, device: device.device, homeBox, expiresAt };
          return { generation: session.generation, homeBox, request: session.prepareUpdate(rooms.now(), terms) };
        });
        if (prepared.state !== 'active') return prepared;
        const { generation, homeBox, request } = prepared.value;
        const signature = await rooms.signLeaf(call, request, approve);

        const result = await rooms.step(call, id, {
          homeBox,
          async take({ session }) {
            // another window went on meanwhile
            if (session.generation !== generation) throw pending('stale');
            return session.completeUpdate(rooms.now(), request, signature);
          },
          keep: (record) => ({ ...record, binding: { ...record.binding, credentialId: device.credentialId } }),
        });
        return withValue(result, ({ step: _, ...report }) => report);
      },
      expiresAt,
    ),
});
