import { pending } from '../custody/witnessed-coordinator.ts';
import type { OutboxRecord, Step } from '../engine/types.ts';
import { mustBeExpected } from './expectation.ts';
import { noteMissedGuests } from './missed-guests.ts';
import { type OpenRoom, type RoomCalls, withValue } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import { installationOf, withoutPackages } from './room-record.ts';
import type { DriveInput, DrivenRooms } from './types.ts';

type Driven = Step & {
  /** The packages whose Welcomes have left the outbox. */
  readonly welcomes: readonly string[];
  /** The leaves of guests whose Welcome was given up. */
  readonly missed: readonly string[];
};

const NOTHING: Driven = { snapshot: null, events: [], outbound: [], welcomes: [], missed: [] };
/** Clocks differ by as much. */
const PACKAGE_GRACE_SECONDS = 120;

/** Tells a group what has become of its records at the home server. */
export const createRoomDriving = (rooms: RoomCalls): Pick<DrivenRooms, 'drive'> => ({
  drive: (custody, id, expected, input) =>
    rooms.call(custody, async (call) => {
      const result = await rooms.step<Driven>(call, id, {
        async take(room) {
          mustBeExpected(room, expected);
          const isThere = input.type === 'installation' || installationOf(room.record) === expected.installation;
          mustHold(isThere, 'wrong-installation');
          return drive(room, input, expected.installation, rooms.now());
        },
        keep: (record, _session, { welcomes }) =>
          welcomes.length > 0 ? withoutPackages(record, ({ packageId }) => welcomes.includes(packageId)) : record,
        keepBeside: (turn, { missed }) => noteMissedGuests(turn, id, missed),
      });
      return withValue(result, ({ step: _, ...report }) => report);
    }),
});

async function drive(room: OpenRoom, input: DriveInput, installation: string, now: number): Promise<Driven> {
  const { session, record } = room;
  switch (input.type) {
    case 'installation': {
      const { type } = session.phase;
      const isIn = type === 'Active' || type === 'NeedsRecovery';
      return isIn ? withoutWelcomes(await session.observeInstallation(installation)) : NOTHING;
    }
    case 'tick':
      return withoutWelcomes(await session.tick(now));
    case 'prune-packages': {
      const over = record.packages?.filter(({ expiresAt }) => expiresAt < now - PACKAGE_GRACE_SECONDS) ?? [];
      const isOver = (packageId: string) => over.some((each) => each.packageId === packageId);
      const gone = session.outbox.filter(({ destination: to }) => to.type === 'Welcome' && isOver(to.packageId));
      if (gone.length === 0) return NOTHING;
      const step = await deliver(room, gone);
      const missed = over.filter(({ packageId }) => step.welcomes.includes(packageId)).map(({ leafId }) => leafId);
      return { ...step, missed };
    }
    case 'delivered': {
      const records = session.outbox.filter(({ recordId }) => input.records.includes(recordId));
      if (records.length === 0 || records.length !== input.records.length) throw pending('stale');
      return deliver(room, records);
    }
    case 'deposit':
      return withoutWelcomes(await session.depositResult(input.receipt));
    case 'slot':
      return withoutWelcomes(await session.slotStatus(now, input.attempt, input.status, input.receipt));
    case 'drained':
      return withoutWelcomes(await session.mailboxDrained(now, input.mailbox));
  }
}

const withoutWelcomes = (step: Step): Driven => ({ ...step, welcomes: [], missed: [] });

async function deliver({ session }: OpenRoom, records: readonly OutboxRecord[]): Promise<Driven> {
  const welcomes = records.flatMap(({ destination: to }) => (to.type === 'Welcome' ? [to.packageId] : []));
  return { ...(await session.outboundDelivered(records.map(({ recordId }) => recordId))), welcomes, missed: [] };
}
