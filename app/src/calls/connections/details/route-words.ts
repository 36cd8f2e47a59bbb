/** One record of `RTCPeerConnection.getStats()`. */
export type StatsRecord = Readonly<Record<string, unknown>>;

/** How one device is reached, as the person reads it. */
export type MediaRoute = {
  readonly state: string;
  readonly route: string;
  readonly traffic: string;
  readonly video: string;
};

const LONGEST_HOST = 253;
/**
 * Takes the host out of a TURN address, either from within brackets for IPv6 or as a plain name.
 * Port and query may follow but are not captured: "turn:relay.example:3478?transport=udp" gives
 * "relay.example", and "turns:[2001:db8::1]:443" gives "2001:db8::1".
 */
const TURN_HOST = /^turns?:(?:\/\/)?(?:\[([\da-f:.]+)\]|([\w.-]+))(?::\d+)?(?:\?.*)?$/i;
const PROTOCOLS = ['udp', 'tcp', 'tls'];

/** `via`: the device that passes the media on in between. `nodeHost`: the host of the room's home node. */
export function describeMediaRoute(
  state: string,
  stats: readonly StatsRecord[],
  via?: string,
  nodeHost?: string,
): MediaRoute {
  const pair = selectedCandidatePair(stats);
  // Without the second condition, a missing pair would look for an undefined id and find the first
  // record that has none.
  const find = (id: unknown) => stats.find((record) => record.id === id && id !== undefined);
  const [local, remote] = [find(pair?.localCandidateId), find(pair?.remoteCandidateId)];
  // Both ends have to be known. With one alone, a relay at the other end could go unmentioned and
  // the way be called direct.
  const isKnown = local?.candidateType !== undefined && remote?.candidateType !== undefined;
  const route = isKnown ? routeOf(local, remote, via, nodeHost) : 'Selected media route unavailable';
  return {
    state,
    route: isKnown && state !== 'connected' ? `Last selected: ${route}` : route,
    traffic: pair ? trafficOf(pair) : 'Traffic measurements unavailable',
    video: videoOf(stats),
  };
}

/** What carries the media now. Null when that is not clear. */
function selectedCandidatePair(stats: readonly StatsRecord[]): StatsRecord | null {
  // The pairs that transports name take precedence. The flag on a pair itself is consulted only
  // when no transport names one.
  const named: readonly unknown[] = stats.flatMap(({ type, selectedCandidatePairId: id }) =>
    type === 'transport' && id ? [id] : [],
  );
  const pairs = stats.filter(
    ({ type, id, selected }) =>
      type === 'candidate-pair' && (named.length > 0 ? named.includes(id) : selected === true),
  );
  // With several pairs in use it is not clear whose route and numbers to show, so none is chosen.
  return pairs.length === 1 ? (pairs[0] ?? null) : null;
}

function routeOf(local: StatsRecord, remote: StatsRecord, via?: string, nodeHost?: string): string {
  const [isOwnRelay, isTheirRelay] = [local, remote].map(({ candidateType }) => candidateType === 'relay');
  // Anything outside the list becomes null, and the sentence leaves that part out instead of
  // showing an odd word.
  const protocol = (value: unknown) => (PROTOCOLS.includes(String(value)) ? String(value).toUpperCase() : null);
  if (!isOwnRelay && !isTheirRelay) {
    const way = protocol(local.protocol);
    return `Direct to ${via ?? 'the other device'}${way ? ` · ${way}` : ''}`;
  }
  // Only a relay of this device has a name here. When just the other end uses one, the sentence
  // says that the server name is unavailable.
  const host = isOwnRelay ? turnHost(local.url) : null;
  const toRelay = isOwnRelay ? protocol(local.relayProtocol) : null;
  return [
    host
      ? `${host === nodeHost ? 'Room node TURN relay' : 'TURN relay'} · ${host}`
      : 'Through a TURN relay · server name unavailable',
    toRelay && `this device to relay: ${toRelay}`,
    isTheirRelay && 'the other end also uses a relay',
    via && `endpoint: ${via}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

function turnHost(url: unknown): string | null {
  // An address that is no string or does not match leaves an empty list, so both parts are
  // undefined and the result is null.
  const [, inBrackets, name] = (typeof url === 'string' && TURN_HOST.exec(url)) || [];
  const host = inBrackets ?? name;
  return host !== undefined && host.length <= LONGEST_HOST ? host : null;
}

function trafficOf({ bytesSent, bytesReceived, currentRoundTripTime: seconds }: StatsRecord): string {
  // The engine counts in seconds. A missing round trip is left out, since 0 ms would read like a
  // measurement, whereas missing byte counts are shown as 0.
  const roundTrip = isMeasure(seconds) ? ` · round trip ${Math.round(seconds * 1000)} ms` : '';
  return `Sent ${measure(bytesSent)} bytes · received ${measure(bytesReceived)} bytes${roundTrip}`;
}

function videoOf(stats: readonly StatsRecord[]): string {
  const video = stats.filter(({ type, kind }) => type === 'inbound-rtp' && kind === 'video');
  if (video.length === 0) return 'No inbound video measurements';
  // Adds up all incoming video streams of the connection: two with 7 frames each give 14.
  const sum = (name: string) => video.reduce((total, record) => total + measure(record[name]), 0);
  return `Received video: ${sum('framesDecoded')} frames decoded · ${sum('packetsLost')} packets lost`;
}

/**
 * Number.isFinite also refuses strings and NaN without converting them. Negative values are
 * refused because RTP can report a loss below zero when packets arrive twice.
 */
const isMeasure = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;
const measure = (value: unknown): number => (isMeasure(value) ? value : 0);
