/*
 * Collects what the person reads about a call: for each other device its state, route and traffic,
 * and for the room the carrier of its messages. The participants are narrowed to the devices on
 * this call, and for each of these the mesh says who passes its media on, the connection gives its
 * statistics, and the route words turn them into sentences. All devices are asked at the same
 * time, and one that does not answer costs only its own measurements.
 */
import type { CallMesh } from '../../../../../lib/calls/mesh/call-mesh.ts';
import type { Clock } from '../../../../../lib/flow/clock.ts';
import { inTime } from '../../../../../lib/flow/until-aborted.ts';
import type { RelayHealth } from '../../../../../lib/nostr/relay-health.ts';
import type { Participant } from '../../../../../lib/session/people-view.ts';
import type { CallConnections } from '../call-connections.ts';
import { describeMediaRoute, type MediaRoute, type StatsRecord } from './route-words.ts';

export type DetailsNeeds = {
  readonly clock: Clock;
  /** The call, and this device on it. */
  readonly callId: string;
  readonly device: string;
  readonly participants: readonly Participant[];
  readonly stateOf: CallMesh['stateOf'];
  readonly helperOf: CallMesh['helperOf'];
  readonly connectionTo: CallConnections['connectionTo'];
  readonly relays: readonly Pick<RelayHealth, 'url' | 'state'>[];
  /** The origin of the home node that carries the room and its calls. Null for a room on relays. */
  readonly node: string | null;
  labelOf(participant: string): string;
};

export type DeviceDetails = MediaRoute & { readonly device: string; readonly label: string };
export type PersonDetails = {
  readonly participant: string;
  readonly name: string;
  readonly devices: readonly DeviceDetails[];
};
export type CallDetails = {
  readonly people: readonly PersonDetails[];
  /** What carries the room's messages. */
  readonly carrier: string;
  readonly relays: readonly string[];
};

/**
 * Less than the two seconds between two readings of the sheet, so one silent connection need not
 * make it miss a tick.
 */
const STATS_MS = 1500;

/** How this device is connected with each other one on the call, and with the room's relays. */
export async function readCallDetails(needs: DetailsNeeds): Promise<CallDetails> {
  const { callId, device: own, participants, relays, node } = needs;
  const found = participants.flatMap(({ participant, call }) => {
    // A person who is on another call counts as having no devices here. Another device of one's
    // own stays in the list, and only this one is left out. Labels count what remains: with this
    // device first of three, the others are "Device 1" and "Device 2".
    const others = (call?.id === callId ? call.devices : []).filter(({ device }) => device !== own);
    return others.length > 0 ? [{ participant, devices: others }] : [];
  });
  return {
    people: await Promise.all(
      found.map(async ({ participant, devices }) => ({
        participant,
        name: needs.labelOf(participant),
        devices: await Promise.all(
          devices.map(async ({ device }, index) => ({
            device,
            label: `Device ${index + 1}`,
            ...(await routeTo(device, needs)),
          })),
        ),
      })),
    ),
    carrier: node ? `Quendle room node · ${new URL(node).host}` : 'Room relay connections:',
    relays: relays.flatMap(({ url, state }) => (URL.canParse(url) ? `${new URL(url).host} · ${state}` : [])),
  };
}

async function routeTo(device: string, needs: DetailsNeeds): Promise<MediaRoute> {
  const { clock, stateOf, connectionTo, node } = needs;
  const helper = helperOn(device, needs);
  // Media that are forwarded with no known volunteer come over the connection kept under null, the
  // one that passes the media on. With a volunteer, the connection is looked up under the device
  // itself, and the volunteer is only named in the route.
  const isForwarded = stateOf(device) === 'forwarded' && !helper;
  const connection = connectionTo(isForwarded ? null : device);
  // Without records, route, traffic and video all read as unavailable.
  if (!connection) return describeMediaRoute('connecting', []);
  // A refusal or a delay beyond the limit becomes null. The records then stay empty, but the state
  // of the connection is still told.
  const stats = await inTime(clock, STATS_MS, 'The engine does not say how it is connected.', () =>
    connection.getStats(),
  ).catch(() => null);
  const records: StatsRecord[] = [];
  stats?.forEach((record) => void records.push(record));
  return describeMediaRoute(
    connection.connectionState,
    records,
    helper ?? (isForwarded ? 'a room forwarder' : undefined),
    node === null ? undefined : new URL(node).hostname,
  );
}

/** Somebody else on the call who passes it on. */
function helperOn(device: string, { helperOf, participants, labelOf }: DetailsNeeds): string | null {
  const helper = helperOf(device);
  // A helper whom no participant's devices include gives null, and the caller then treats the
  // device as if there were no volunteer.
  const person = participants.find(({ devices }) => helper && devices.includes(helper));
  return person ? `volunteer ${labelOf(person.participant)}` : null;
}
