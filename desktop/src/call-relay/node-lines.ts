/*
 * Turns the output of the node program into typed messages. The line cutter collects pieces of
 * text and hands each complete line to its callback; the reader takes one such line, checks its
 * version and event, and builds a new object from the fields it has checked. Whatever does not fit
 * gives null instead of an error. The cutter keeps an unfinished line between calls, so each
 * stream needs its own, while the reader keeps nothing.
 */
import { isIPv4 } from 'node:net';
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';

/** Why a network or its router keeps a relay from working: the node program's word, and a sentence for it. */
export const CANNOT_HOST_TEXT = {
  'no-gateway': 'This computer has no route to the internet.',
  vpn: 'A VPN is on. People can’t reach a relay behind it.',
  'wrong-interface': 'This computer reaches its router through another connection. Try again once the network settles.',
  'no-answer':
    'Your router didn’t allow automatic setup. Turn on UPnP in its settings, or ask whoever runs your network.',
  refused: 'Your router refused to open the ports the relay needs.',
  failed: 'Your router could not open the ports the relay needs.',
  'carrier-grade-nat':
    'Your internet provider shares one address between many customers, so nothing outside can reach this computer.',
  'double-nat': 'There’s a second router between you and the internet. Automatic setup can’t open it.',
  'unusable-address': 'Your router reported an internet address people can’t reach.',
  'too-few-ports': 'Your router opened too few ports for the relay.',
  record: 'The relay couldn’t save its list of router ports, so it gave them back.',
  expired: 'Your router dropped the relay and would not take it back.',
} as const;
/**
 * The table’s keys are also the list of reasons that the reader accepts, so a new reason needs
 * only a new entry with its sentence.
 */
export type PortmapReason = keyof typeof CANNOT_HOST_TEXT;

export type UseCounts = {
  readonly allocations: number;
  /** All bytes since the run began. */
  readonly bytesRelayed: number;
  /**
   * May be null, but not absent: a status line without this field is ignored.
   */
  readonly lastAllocation: number | null;
};

export type RouterMapping = {
  readonly method: 'pcp' | 'natpmp' | 'upnp';
  readonly allocationPorts: number;
  readonly requested: number;
  readonly permanent: boolean;
};

/**
 * `allocationPorts` is a count, the length of the node’s `relayPortMap`, and not a port number.
 */
type Addresses = { readonly urls: readonly string[]; readonly allocationPorts: number };

/** The messages that the node program writes to its standard output, one a line. */
export type NodeStatusLine =
  | ({ readonly event: 'ready'; readonly endpoint: string; readonly pairing: string } & Addresses)
  | ({ readonly event: 'urls' } & Addresses)
  | { readonly event: 'status'; readonly counts: UseCounts }
  | { readonly event: 'control'; readonly relays: number }
  | { readonly event: 'mapped'; readonly mapping: RouterMapping }
  | { readonly event: 'restored'; readonly restored: number }
  | { readonly event: 'lost'; readonly reason: PortmapReason };

/**
 * Counted in the characters of a JavaScript string, not in bytes, and without the line break.
 */
const LONGEST_LINE = 8192;
const LONGEST_ENDPOINT = 2048;
const MOST_PORT_PAIRS = 64;
const TURN_URL = /^turn:([\d.]{7,15}):(\d{1,5})\?transport=(?:udp|tcp)$/;
const PAIRING = /^[\w-]{43}$/;

/** Null for a line that this program does not know or need. */
export function readStatusLine(text: string): NodeStatusLine | null {
  const line = parseJson(text);
  if (!isRecord(line) || line.v !== 1) return null;
  const { event } = line;
  switch (event) {
    case 'ready': {
      const { endpoint, pairing } = line;
      const addresses = readAddresses(line);
      if (typeof endpoint !== 'string' || !endpoint.startsWith('wirrel://')) return null;
      if (endpoint.length > LONGEST_ENDPOINT || typeof pairing !== 'string' || !PAIRING.test(pairing)) return null;
      // Null addresses make the whole line null, so a ready message comes with at least one
      // address.
      return addresses && { event, endpoint, pairing, ...addresses };
    }
    case 'urls': {
      const addresses = readAddresses(line);
      return addresses && { event, ...addresses };
    }
    case 'status': {
      const { allocations, bytesRelayed, lastAllocation } = line;
      if (!isCount(allocations) || !isCount(bytesRelayed)) return null;
      if (lastAllocation !== null && !isCount(lastAllocation)) return null;
      return { event, counts: { allocations, bytesRelayed, lastAllocation } };
    }
    case 'control':
      return isCount(line.relays) ? { event, relays: line.relays } : null;
    case 'portmap':
      return readPortmap(line);
    default:
      return null;
  }
}

function readPortmap(line: Readonly<Record<string, unknown>>): NodeStatusLine | null {
  switch (line.state) {
    case 'changed':
      // The reason is checked but not passed on: the caller gets the same `mapped` event, which
      // carries the complete new mapping.
      if (!isOneOf(['address', 'port', 'ports'], line.reason)) return null;
      return readMapped(line);
    case 'mapped':
      return readMapped(line);
    case 'restored':
      return isCount(line.restored) ? { event: 'restored', restored: line.restored } : null;
    // Never having got the ports and losing them later are one event for the caller; the reason
    // tells them apart.
    case 'failed':
    case 'lost':
      return isReason(line.reason) ? { event: 'lost', reason: line.reason } : null;
    default:
      return null;
  }
}

function readMapped(line: Readonly<Record<string, unknown>>): NodeStatusLine | null {
  const { method, allocationPorts, requested, permanent } = line;
  if (!isOneOf(['pcp', 'natpmp', 'upnp'] as const, method) || typeof permanent !== 'boolean') return null;
  if (!isCount(allocationPorts) || !isCount(requested)) return null;
  return { event: 'mapped', mapping: { method, allocationPorts, requested, permanent } };
}

function readAddresses({ urls, relayPortMap }: Readonly<Record<string, unknown>>): Addresses | null {
  // One or two addresses are accepted. A single bad one rejects the list, and with it the line.
  if (!Array.isArray(urls) || urls.length < 1 || urls.length > 2 || !urls.every(isTurnUrl)) return null;
  if (!Array.isArray(relayPortMap) || relayPortMap.length > MOST_PORT_PAIRS) return null;
  const arePairs = relayPortMap.every((pair) => Array.isArray(pair) && pair.length === 2 && pair.every(isPort));
  // An empty map is valid and gives 0, while `[[49200, 50200]]` gives 1.
  return arePairs ? { urls, allocationPorts: relayPortMap.length } : null;
}

function isTurnUrl(value: unknown): boolean {
  const [, host = '', port] = typeof value === 'string' ? (TURN_URL.exec(value) ?? []) : [];
  return isIPv4(host) && isPort(Number(port));
}

/** Whether the value is a port. Those below 1024 belong to the system, so they do not count. */
export const isPort = (value: unknown): value is number => isWholeNumber(value) && value >= 1024 && value <= 65_535;

const isCount = (value: unknown): value is number => isWholeNumber(value) && value >= 0;

/**
 * `hasOwn` keeps inherited names out: with `in`, the word `toString` would pass as a reason and
 * have no sentence.
 */
const isReason = (value: unknown): value is PortmapReason =>
  typeof value === 'string' && Object.hasOwn(CANNOT_HOST_TEXT, value);

const isOneOf = <T extends string>(list: readonly T[], value: unknown): value is T =>
  list.some((each) => each === value);

/** Cuts the node program's output into lines. A line that is too long is dropped whole. */
export function createLineCutter(take: (line: string) => void): (text: string) => void {
  // The unfinished line, kept from one call to the next. Text that no line break follows is never
  // handed on.
  let line = '';
  let isTooLong = false;

  function add(part: string): void {
    // Stays true until the next line break, so the rest of a long line is dropped as well. Since
    // the collected text is cleared, output without line breaks cannot fill the memory.
    isTooLong ||= line.length + part.length > LONGEST_LINE;
    line = isTooLong ? '' : line + part;
  }

  return (text) => {
    // The first piece continues the open line, and each further piece means that a line break came
    // before it. After `on`, the text `e\ntwo\n` splits into `e`, `two` and an empty piece: this
    // hands on `one` and `two`, and an empty line is open.
    const [first = '', ...others] = text.split('\n');
    add(first);
    for (const next of others) {
      if (!isTooLong) take(line);
      line = '';
      isTooLong = false;
      add(next);
    }
  };
}
