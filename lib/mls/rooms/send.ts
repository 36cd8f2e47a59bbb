/*
 * Sends a text into a room at most once for each message id. The step first looks for the id in
 * the room's record; only a text not found there goes on to the update and compromise checks and
 * to the session. The record is then extended within the same step, which is how a repeated call
 * finds the text and reports a duplicate.
 */
import { isHexKey } from '../../check.ts';
import type { Step } from '../engine/types.ts';
import { mustBeUncompromised } from './guards.ts';
import { type RoomCalls, withValue } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import { appendRoomHistory, wasSent } from './room-record.ts';
import type { DriverOutcome, RoomCustody, StepReport } from './types.ts';

export type SendReport = StepReport & { readonly outcome: { readonly type: 'Accepted' | 'Duplicate' } };

export interface RoomSending {
  /** `messageId` is the caller's, 64 hex digits: the same text under the same one goes out once. */
  send(custody: RoomCustody, session: string, messageId: string, body: Uint8Array): Promise<DriverOutcome<SendReport>>;
}

type Sent = Step & { readonly message: { readonly leaf: string; readonly epoch: bigint } | null };

const NOTHING = { snapshot: null, events: [], outbound: [] };

export const createRoomSending = (rooms: RoomCalls): RoomSending => ({
  send: (custody, id, messageId, body) =>
    rooms.call(custody, async (call) => {
      mustHold(isHexKey(messageId), 'malformed');
      const message = { id: `sent:${messageId}`, direction: 'sent', body } as const;
      const result = await rooms.step<Sent>(call, id, {
        async take(room, view) {
          const { session, record } = room;
          mustHold(record.binding.installation !== null, 'not-joined');
          // Comes before the update and compromise checks, so a repeat still gets its answer when
          // a new text would be refused. The null `message` makes `keep` leave the record as it
          // is.
          if (wasSent(record, message.id, body)) return { ...NOTHING, message: null };
          mustHold(!session.updateRequired(rooms.now()), 'update-required');
          await mustBeUncompromised(rooms, view, call.persona, room);
          // Read before `session.send` runs, so the history entry carries the leaf and epoch from
          // before the send.
          const { ownLeafId: leaf, epoch } = session;
          return { ...(await session.send(body)), message: { leaf, epoch: epoch ?? 0n } };
        },
        keep: (record, _session, sent) =>
          sent.message ? appendRoomHistory(record, { ...message, ...sent.message }) : record,
      });
      return withValue(result, ({ step, ...report }) => ({
        ...report,
        outcome: { type: step.message ? 'Accepted' : 'Duplicate' },
      }));
    }),
});
