/*
 * Tests the parts on which helping rests, without any connection: the ranking of helpers, the
 * rules for offering, the reading of network addresses and the measuring of the uplink. They build
 * on each other in the program, as reachability and capacity both go into an offer, and offers go
 * into the ranking. Here each part gets plain data with known results.
 */
import { expect, test } from 'vitest';
import {
  type AssistStatus,
  assistEligibility,
  buildAssistOffer,
  parseAssistOffer,
  rankAssistCandidates,
} from './offer.ts';
import { classifyReachability, isPublicAddress, parseCandidate } from './reachability.ts';
import { UplinkMeter } from './uplink-meter.ts';

const h = (digit: string) => digit.repeat(64);
const capacity = { uplinkBps: 10_000_000, peers: 1, perPeerBps: 1_000_000 };
const offerOf = (maxRelayed: number, more: object = {}) => ({
  reachability: 'public',
  capacity,
  relaying: 0,
  maxRelayed,
  ...more,
});

// Four candidates drop out: one belongs to the pair itself, one already relays 3 of 3, one is
// behind a NAT and one has an incomplete offer.
test('both devices choose the same helpers in the same order, and those with more capacity more often first', () => {
  const candidates = [
    { device: h('3'), offer: offerOf(1) },
    { device: h('4'), offer: offerOf(2) },
    { device: h('5'), offer: offerOf(3) },
    { device: h('1'), offer: offerOf(3) },
    { device: h('6'), offer: offerOf(3, { relaying: 3 }) },
    { device: h('7'), offer: offerOf(3, { reachability: 'nat' }) },
    { device: h('8'), offer: { reachability: 'public' } },
  ];
  // Capacity shifts the odds and does not sort: the helper with room for 1 comes before the one
  // with room for 2.
  const order = [h('5'), h('3'), h('4')];
  expect(rankAssistCandidates([h('1'), h('2')], candidates)).toEqual(order);
  // Neither the order of the pair nor that of the list may matter, or the two ends would pick
  // different helpers.
  expect(rankAssistCandidates([h('2'), h('1')], candidates.toReversed())).toEqual(order);
  // Leaving out a helper keeps the order of the rest.
  expect(rankAssistCandidates([h('1'), h('2')], candidates, new Set([h('5')]))).toEqual(order.slice(1));
});

test('a device offers help when it can give any, and names its reasons against it', () => {
  const desktop: AssistStatus = { canRelay: true, reachability: 'public', capacity, formFactor: 'desktop' };
  const blocks = (more: Partial<AssistStatus>) => {
    const { offering, recommended, blocks } = assistEligibility({ ...desktop, ...more }, true);
    return [offering, recommended, ...blocks];
  };
  expect(blocks({})).toEqual([true, true]);
  // A battery speaks against the recommendation but does not forbid the offer.
  expect(blocks({ onBattery: true })).toEqual([true, false, 'on-battery']);
  // An unknown form factor is treated as mobile.
  expect(blocks({ reachability: 'nat', formFactor: undefined })).toEqual([
    false,
    false,
    'not-publicly-reachable',
    'mobile',
  ]);
  expect(blocks({ capacity: { ...capacity, uplinkBps: 3_000_000 } })).toEqual([false, false, 'no-spare-uplink']);
  expect(buildAssistOffer(desktop, 1, false)).toBeNull();
  expect(buildAssistOffer(desktop, 1, true)).toEqual(offerOf(3, { relaying: 1 }));
  // A claim of 7 is cut to 3, while a malformed field makes the whole offer null.
  expect(parseAssistOffer(offerOf(7))?.maxRelayed).toBe(3);
  for (const wrong of [{ reachability: 'open' }, { relaying: -1 }, { capacity: { ...capacity, peers: 1.5 } }]) {
    expect(parseAssistOffer(offerOf(1, wrong))).toBeNull();
  }
});

test('a device learns from its own addresses whether others can reach it', () => {
  const addresses = [
    '100.63.0.1',
    '2001:db8::1',
    '203.0.113.5',
    '100.64.0.1',
    '192.0.2.1',
    'fd00::1',
    '::1',
    '1.2.3.256',
  ];
  expect(addresses.map(isPublicAddress)).toEqual([true, true, true, false, false, false, false, false]);
  const seen = (port: number, base: string) =>
    `candidate:1 1 UDP 1 203.0.113.5 ${port} typ srflx raddr ${base} rport 4000`;
  // The "a=" prefix and the lower-case "udp" differ from the line above on purpose of coverage:
  // the parser must take both spellings.
  const host = (address: string, port = 5000) => `a=candidate:2 1 udp 1 ${address} ${port} typ host`;
  const classify = (...lines: string[]) => classifyReachability(lines.flatMap((line) => parseCandidate(line) ?? []));
  expect(classify(seen(5000, '10.0.0.2'), host('203.0.113.5'))).toBe('public');
  // A browser may hide the local address behind a ".local" name, so nothing shows that the public
  // address is the device's own.
  expect(classify(seen(5000, '10.0.0.2'), host('ab12.local'))).toBe('nat');
  // One local port, 4000, appears outside as both 5000 and 5001, so others cannot predict the port
  // that they would need.
  expect(classify(seen(5000, '10.0.0.2'), seen(5001, '10.0.0.2'))).toBe('symmetric');
  expect(classify(host('203.0.113.5'))).toBe('public');
  // Port 70,000 does not exist, so the public address on that line counts for nothing.
  expect(classify(host('10.0.0.2'), host('203.0.113.5', 70_000))).toBe('unknown');
});

test('the sent data of a device is measured over all its connections, and forgotten with them', () => {
  const meter = new UplinkMeter();
  const report = (bytes: number) => [
    { type: 'outbound-rtp', bytesSent: bytes },
    { type: 'inbound-rtp', bytesReceived: 2 * bytes },
    { type: 'candidate-pair', state: 'succeeded', availableOutgoingBitrate: 2_000_000 },
  ];
  for (const connection of ['ben', 'cem']) {
    meter.update(connection, report(0), 0);
    meter.update(connection, report(100_000), 400);
  }
  // The 400 milliseconds so far are too short for a figure.
  expect(meter.capacity(400).uplinkBps).toBe(0);
  for (const connection of ['ben', 'cem']) meter.update(connection, report(225_000), 1400);
  // Each connection reports 2,000,000 as available, which adds up to 4,000,000 and is shared
  // between two peers. Received bytes are in the reports to show that they add nothing.
  expect(meter.capacity(1400)).toEqual({ uplinkBps: 4_000_000, peers: 2, perPeerBps: 2_000_000 });
  meter.forget('cem');
  expect(meter.capacity(1400).peers).toBe(1);
  // Ben's connection was not forgotten, but its last report is 38.6 seconds old and no longer
  // counts.
  expect(meter.capacity(40_000)).toEqual({ uplinkBps: 0, peers: 0, perPeerBps: 0 });
});
