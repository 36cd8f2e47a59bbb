/*
 * Follows a call while it lasts and writes one text when its life closes. Changes in sent roles
 * and routes become timed events as the session reports them, while connection statistics are
 * sampled on a timer and only the latest sample is kept. Both paths take their devices from the
 * same list, which leaves out this device.
 */
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { CallConnections } from '../connections/call-connections.ts';
import type { OwnCall } from '../own-call.ts';
import { createConnectionLines, type LoggedConnection } from './connection-lines.ts';
import { createCallEventLog } from './event-log.ts';
import { createRoleChanges } from './role-changes.ts';

export type LogCallNeeds = {
  readonly session: Pick<RoomSession, 'device' | 'participants'>;
  readonly own: { readonly mesh: Pick<OwnCall['mesh'], 'stateOf'> };
  readonly connections: Pick<CallConnections, 'connectionTo'>;
  readonly clock: Clock;
  onChange(listener: () => void): () => void;
  write(text: string): void;
};

const LOOK_MS = 10_000;

/** Writes down how a call went, once it is over. */
export function logCall(life: Life, needs: LogCallNeeds): void {
  const { session, own, connections, clock } = needs;
  const log = createCallEventLog(clock);
  const rolesChanged = createRoleChanges();
  const linesFor = createConnectionLines();
  const routes = new Map<string, string>();
  let lines: readonly string[] = [];

  const onCall = () =>
    session
      .participants()
      .flatMap(({ call }) => call?.devices ?? [])
      .map(({ device }) => device)
      .filter((device) => device !== session.device);

  // Compares the call with what the last look left behind, so looking again without a change
  // records nothing.
  function look(): void {
    const tracks = session.participants().flatMap((person) => person.tracks);
    const sent = onCall().map((device) => ({
      device,
      roles: tracks.filter((track) => track.device === device).map(({ role }) => role),
    }));
    for (const { device, added, removed } of rolesChanged(sent)) {
      log.record(
        'advert-change',
        device,
        [...added.map((role) => `+${role}`), ...removed.map((role) => `-${role}`)].join(),
      );
    }
    for (const { device } of sent) {
      // A device without a route counts as 'none', so a first look at it always leaves a route
      // entry.
      const route = own.mesh.stateOf(device) ?? 'none';
      if (routes.get(device) !== route) log.record('route-change', device, route);
      routes.set(device, route);
    }
  }

  // Reads all connections together and hands them over in one call, because the line maker
  // compares whole readings.
  async function read(): Promise<void> {
    const found = onCall().map(async (device): Promise<LoggedConnection | null> => {
      const connection = connections.connectionTo(device);
      const stats = await connection?.getStats().catch(() => null); // it has just closed
      // A device without a connection, or whose connection closed meanwhile, gets no line.
      if (!connection || !stats) return null;
      const { connectionState, signalingState } = connection;
      return { device, route: own.mesh.stateOf(device), connectionState, signalingState, stats: [...stats.values()] };
    });
    lines = linesFor((await Promise.all(found)).filter((each) => each !== null));
  }

  life.onClose(needs.onChange(look));
  life.onClose(every(clock, LOOK_MS, () => void read()));
  // The text is put together only at close, with the lines of the last reading that finished; no
  // new reading is made.
  life.onClose(() => needs.write(['How the call went:', ...log.format(), ...lines].join('\n')));
  // Records the state at the start, which would otherwise show only after the first change.
  look();
}
