/*
 * Lets a test act as members of a simulated room who hand each other tasks. A worker joins a
 * person of the session fixture to kept records and, once that person has come in, to an open
 * assignment log. Sending a step moves the world's clock, so that relay and log can answer. A
 * laptop is a worker on a transport that the test can cut and restore.
 */
import { createKeptRecords } from '../../testing/kept-records.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { createPerson } from '../session/person-fixture.ts';
import type { SessionChanges, World } from '../session/session-fixture.ts';
import { type NewStep, type OwnAssignmentLog, openAssignmentLog } from './assignment-log.ts';
import type { AssignmentOperation } from './step.ts';

export const newIdentity = () => localIdentity(generateDeviceKeys().secretKey);

/**
 * Shared by the workers of a test file, so two devices never get the same request name by default.
 * A test of repeats passes its own.
 */
let requests = 0;

/** One device of a member who works on the room's tasks. */
export function createWorker(world: World, name: string, changes: SessionChanges = {}, identity = newIdentity()) {
  const person = createPerson(world, name, Object.assign({}, changes, { person: { identity } }));
  const records = createKeptRecords();
  // Stays set after the person goes. Coming in again replaces it with a new log over the same
  // records.
  let opened: OwnAssignmentLog | null = null;
  const log = () => {
    if (!opened) throw new Error(`${name} is not in the room`);
    return opened;
  };
  const newest = () => log().snapshot().assignments.at(-1);

  return {
    pubkey: identity.pubkey,
    records,
    log,
    room: person.here,
    /** Enters the room without opening its tasks. */
    enters: person.comes,
    goes: person.goes,
    async comes() {
      await person.comes();
      const session = person.here();
      opened = openAssignmentLog({
        channel: session.dataChannel('assignments'),
        records,
        participant: session.participant,
        device: session.device,
        signer: identity,
      });
      await world.clock.pass(1000);
    },
    /** Submits a step once. Gives the task's status, or why the step failed. */
    async does(operation: AssignmentOperation, more: Partial<NewStep> = {}): Promise<string> {
      requests += 1;
      // Steps other than a create go to the newest task that this device knows, unless `more`
      // names another.
      const assignment = operation.op === 'create' ? undefined : newest()?.id;
      const request = `request-${String(requests).padStart(10, '0')}`;
      const step = Object.assign({ operation, assignment, request }, more);
      const done = log().submit?.(step);
      const outcome = Promise.resolve(done).then(
        (now) => now?.status ?? 'nothing',
        (error: Error) => error.message,
      );
      // The outcome is awaited only after this, since a send may need the clock to move.
      await world.clock.pass(1000);
      return outcome;
    },
    sees: () =>
      log()
        .snapshot()
        .assignments.map(({ objective, status }) => `${objective}: ${status}`),
    newest,
  };
}

/** A member's device whose own connection can break and return. */
export function createLaptop(world: World, name: string, identity = newIdentity(), room: SessionChanges['room'] = {}) {
  const transport = world.relay.connect();
  const heard = new Set<() => void>();
  // Taken before the properties are replaced below, otherwise publish would call itself.
  const { publish, subscribe } = transport;
  let isOnline = true;
  const device = {
    transport: Object.defineProperties(transport, {
      connected: { get: () => isOnline },
      onConnection: {
        value(listener: () => void) {
          heard.add(listener);
          return () => heard.delete(listener);
        },
      },
      publish: { value: async (event: never) => (isOnline ? publish(event) : Promise.reject(new Error('no relay'))) },
      subscribe: {
        // Events that arrive while offline are dropped, not queued. The device gets them only by
        // reading again.
        value: (filters: never, onEvent: (...event: unknown[]) => void, ...more: never[]) =>
          subscribe(filters, (...event) => isOnline && onEvent(...event), ...more),
      },
    }),
  };
  const connects = async (isConnected: boolean) => {
    // Set before the listeners are told, because they ask `connected` at once.
    isOnline = isConnected;
    for (const tell of [...heard]) tell();
    await world.clock.pass(2000);
  };
  return Object.assign(createWorker(world, name, { device, room }, identity), { connects });
}
