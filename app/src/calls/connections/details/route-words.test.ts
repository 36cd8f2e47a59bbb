/*
 * Feeds hand-made statistics to the route words and compares the sentences that come out. One test
 * varies the two ends of the selected pair, to see how direct and relayed ways are told apart; the
 * other varies the pairs and numbers, to see which of them count.
 */
import { expect, test } from 'vitest';
import { describeMediaRoute, type StatsRecord } from './route-words.ts';

const pair = { type: 'candidate-pair', id: 'p', localCandidateId: 'l', remoteCandidateId: 'r', selected: true };
/**
 * A count that is no number reads as 0, and 0.0344 seconds are rounded to 34 ms.
 */
const numbers = { bytesSent: 5, bytesReceived: Number.NaN, currentRoundTripTime: 0.0344 };
const routeOf = (local: StatsRecord, remote: StatsRecord = {}, state = 'connected', via?: string, node?: string) =>
  describeMediaRoute(
    state,
    [pair, { id: 'l', candidateType: 'host', ...local }, { id: 'r', candidateType: 'host', ...remote }],
    via,
    node,
  ).route;
const relay = { candidateType: 'relay', relayProtocol: 'udp', url: 'turn:relay.example:3478?transport=udp' };

test('the person reads over which server their media go, and whether the other end uses one, too', () => {
  expect(routeOf({ protocol: 'udp' })).toBe('Direct to the other device · UDP');
  expect(routeOf(relay)).toBe('TURN relay · relay.example · this device to relay: UDP');
  expect(routeOf(relay, {}, 'connected', undefined, 'relay.example')).toBe(
    'Room node TURN relay · relay.example · this device to relay: UDP',
  );
  expect(routeOf(relay, relay, 'disconnected')).toBe(
    'Last selected: TURN relay · relay.example · this device to relay: UDP · the other end also uses a relay',
  );
  // The other end's record has an address for its relay, but only that of this device's own relay
  // is ever named.
  expect(routeOf({}, relay, 'connected', 'a room forwarder')).toBe(
    'Through a TURN relay · server name unavailable · the other end also uses a relay · endpoint: a room forwarder',
  );
  // One character more than the longest host that is shown.
  expect(routeOf({ ...relay, url: `turn:${'a'.repeat(254)}` })).toContain('server name unavailable');
});

test('numbers are told of the one way that is in use', () => {
  // Given twice below, so the frames add up to 14, while a negative loss counts as 0 each time.
  const video = { type: 'inbound-rtp', kind: 'video', framesDecoded: 7, packetsLost: -1 };
  expect(describeMediaRoute('connected', [{ ...pair, ...numbers }, video, video])).toMatchObject({
    traffic: 'Sent 5 bytes · received 0 bytes · round trip 34 ms',
    video: 'Received video: 14 frames decoded · 0 packets lost',
  });
  // Two pairs both claim to be selected, so neither is believed.
  expect(describeMediaRoute('connecting', [pair, { ...pair, id: 'q' }])).toEqual({
    state: 'connecting',
    route: 'Selected media route unavailable',
    traffic: 'Traffic measurements unavailable',
    video: 'No inbound video measurements',
  });
  // The first pair still calls itself selected, but the transport names the second one, and that
  // decides.
  const transport = { type: 'transport', selectedCandidatePairId: 'q' };
  const named = [pair, { ...pair, id: 'q', bytesSent: 9 }, transport];
  expect(describeMediaRoute('connected', named).traffic).toContain('Sent 9 bytes');
});
