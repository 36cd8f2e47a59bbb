import { toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { ProcessStep } from '../engine/types.ts';
import { mustBeExpected } from './expectation.ts';
import { type RoomCalls, withValue } from './room-calls.ts';
import { appendRoomHistory, installationOf, withNewcomer } from './room-record.ts';
import type { DrivenRooms } from './types.ts';

/** People write 4096 characters at most, of three bytes each. */
const LONGEST_TEXT_BYTES = 12_288;
/** Stands for a longer text, which would push the words of others out of the history. */
const TOO_LONG = utf8('too long');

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
          return events.reduce((after, event) => {
            if (event.type === 'MemberAdded') return withNewcomer(after, event.leafId);
            if (event.type !== 'Message') return after;
            const { leafId: leaf, epoch } = event;
            const body = event.body.length > LONGEST_TEXT_BYTES ? TOO_LONG : event.body;
            return appendRoomHistory(after, { id: received, direction: 'received', leaf, epoch, body });
          }, bound);
        },
      });
      return withValue(result, ({ step: { ack, outcome }, ...report }) => ({ ...report, ack, outcome }));
    }),
});
