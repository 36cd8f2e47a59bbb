import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { ProcessStep } from '../engine/types.ts';
import { mustBeExpected } from './expectation.ts';
import { type RoomCalls, withValue } from './room-calls.ts';
import { appendRoomHistory, installationOf } from './room-record.ts';
import type { DrivenRooms } from './types.ts';

/** Takes in what lay in a mailbox or a commit slot of the group. */
export const createRoomProcessing = (rooms: RoomCalls): Pick<DrivenRooms, 'process'> => ({
  process: (custody, id, delivery) =>
    rooms.call(custody, async (call) => {
      const { envelope, installation } = delivery;
      const received = `received:${toHex(sha256(envelope))}`;
      const result = await rooms.step<ProcessStep>(call, id, {
        envelope,
        async take(room) {
          mustBeExpected(room, delivery);
          const { session, record } = room;
          if (installationOf(record) === installation) return session.process(rooms.now(), delivery);
          // another home server's records lie under the same names
          const observed = await session.observeInstallation(installation);
          return { ...observed, ack: { type: 'Keep' }, outcome: { type: 'Refused' } };
        },
        keep(record, session, { events }) {
          const bound = { ...record, binding: { ...record.binding, installation: session.installation } };
          return events.reduce(
            (after, event) =>
              event.type === 'Message'
                ? appendRoomHistory(after, {
                    id: received,
                    direction: 'received',
                    leaf: event.leafId,
                    epoch: event.epoch,
                    body: event.body,
                  })
                : after,
            bound,
          );
        },
      });
      return withValue(result, ({ step: { ack, outcome }, ...report }) => ({ ...report, ack, outcome }));
    }),
});
