/*
 * Turns one reading of a call's connections into text lines, joining their states to a verdict on
 * each inbound stream. The returned function remembers the packet counts of its last reading, so a
 * verdict compares two calls and one function must serve the whole call.
 */
import type { RouteState } from '../../../../lib/calls/mesh/call-route.ts';
import { shortKey } from './event-log.ts';

export type LoggedConnection = {
  readonly device: string;
  readonly route: RouteState | null;
  readonly connectionState: string;
  readonly signalingState: string;
  readonly stats: readonly Readonly<Record<string, unknown>>[];
};

/** A line for each connection: how it stands, and what has come in since the last time. */
export function createConnectionLines(): (connections: readonly LoggedConnection[]) => readonly string[] {
  let before = new Map<string, number>();
  return (connections) => {
    const after = new Map<string, number>();
    const lines = connections.map(({ device, route, connectionState, signalingState, stats }) => {
      const inbound = stats.filter(({ type }) => type === 'inbound-rtp');
      const slots = inbound.map(({ mid, kind, packetsReceived }) => {
        // With `mid` in the name, two streams of one device keep separate counts.
        const name = `${device} ${mid}`;
        const [had, has] = [before.get(name), Number(packetsReceived)];
        after.set(name, has);
        // Counts of 5 and then 9 give 'moving', 5 and 5 give 'stalled'.
        return `${kind}:${had === undefined ? 'first-sample' : has > had ? 'moving' : 'stalled'}`;
      });
      const isOpen = signalingState === 'have-local-offer' ? ' unanswered-offer' : '';
      const states = `route=${route ?? '?'} conn=${connectionState} sig=${signalingState}`;
      return `${shortKey(device)} ${states} inbound[${slots.join()}]${isOpen}`;
    });
    // Replacing the whole map forgets absent streams, which start again at 'first-sample'.
    before = after;
    return lines;
  };
}
