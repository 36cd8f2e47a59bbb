import type { Clock } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import type { RelayTestOutcome } from '../signals/relay-test.ts';
import { relayOnlyIceConfig, stunFromTurnUrl } from './ice-servers.ts';
import { closeOnceGathered, type Echo, echo } from './relay-check.ts';
import type { TurnLogin } from './turn-settings.ts';

/** The result of two connections of this device: one that uses only the relay, and one that does not. */
export type ProbeRecord = {
  /** The relay's host, when its addresses have only one. */
  readonly turnHost: string | null;
  readonly hasRelayed: boolean;
  /** The addresses at which others see this device. */
  readonly reflexive: readonly string[];
  readonly hosts: readonly string[];
  /** A message went over the relay and came in from outside. */
  readonly isProved: boolean;
  /** The device's own address that the second connection used. */
  readonly local: string | null;
};

const PROBE_MS = 15_000;
const WORD: Echo = { channel: 'relay-outside-test', text: 'quendle-relay-outside-test' };
const MOST_ADDRESSES = 32;
const IPV4_URL = /^turns?:(\d+\.\d+\.\d+\.\d+):\d+/i;

/** Whether devices on other networks can reach each other over the relay. */
export async function probeRelayReachability(
  login: TurnLogin,
  clock: Clock,
  signal: AbortSignal,
): Promise<RelayTestOutcome> {
  const hosts = new Set(login.urls.map((url) => IPV4_URL.exec(url)?.[1] ?? ''));
  const [turnHost = ''] = hosts;
  const found = { hasRelayed: false, reflexive: new Set<string>(), hosts: new Set<string>() };
  const ends: RTCPeerConnection[] = [];
  let [isProved, local]: [boolean, string | null] = [false, null];
  try {
    const stun = login.urls.filter((url) => url.endsWith('?transport=udp')).map(stunFromTurnUrl)[0];
    const relayed = new RTCPeerConnection(relayOnlyIceConfig([login]));
    const direct = new RTCPeerConnection({ iceServers: stun ? [{ urls: stun }] : [] });
    ends.push(relayed, direct);
    relayed.addEventListener('icecandidate', ({ candidate }) => {
      found.hasRelayed ||= candidate?.type === 'relay';
    });
    direct.addEventListener('icecandidate', ({ candidate }) => {
      const addresses = candidate?.type === 'srflx' ? found.reflexive : found.hosts;
      if (candidate?.address && addresses.size < MOST_ADDRESSES) addresses.add(candidate.address);
    });
    await inTime(clock, PROBE_MS, 'Nothing came back.', () => echo(relayed, direct, WORD), signal);
    const [own, other] = [await selectedLocalCandidate(relayed), await selectedLocalCandidate(direct)];
    isProved = own?.type === 'relay' && other !== null && other.type !== 'relay';
    local = other?.address ?? null;
  } catch {
    // on a failure, the result says how far the check came
  } finally {
    for (const end of ends) closeOnceGathered(end);
  }
  return judgeProbe({
    ...found,
    turnHost: hosts.size === 1 && turnHost !== '' ? turnHost : null,
    reflexive: [...found.reflexive],
    hosts: [...found.hosts],
    isProved,
    local,
  });
}

export function judgeProbe({ turnHost, reflexive, hosts, local, ...seen }: ProbeRecord): RelayTestOutcome {
  const isNear = turnHost !== null && [...reflexive, ...hosts, local].includes(turnHost);
  const near = isNear ? ({ sameNetwork: true } as const) : {};
  if (seen.isProved) return { ok: true, ...near };
  if (!seen.hasRelayed) return { ok: false, stage: 'allocate', ...near };
  return { ok: false, stage: reflexive.length === 0 && !isNear ? 'stun' : 'inbound', ...near };
}

/** The address from which the connection sends, once a message has come in. */
async function selectedLocalCandidate(
  connection: RTCPeerConnection,
): Promise<{ readonly type: unknown; readonly address: string | null } | null> {
  const stats = await connection.getStats();
  const records = new Map<string, Readonly<Record<string, unknown>>>();
  stats.forEach((record) => void records.set(record.id, record));
  const all = [...records.values()];
  const named = all.flatMap(({ type, selectedCandidatePairId: id }) => (type === 'transport' && id ? [id] : []));
  const pair = all.find(
    ({ type, id, nominated, state, bytesReceived }) =>
      type === 'candidate-pair' &&
      (named.length > 0 ? named.includes(id as string) : nominated === true && state === 'succeeded') &&
      Number(bytesReceived) > 0,
  );
  const candidate = records.get(String(pair?.localCandidateId));
  if (!candidate) return null;
  const { candidateType, address } = candidate;
  return { type: candidateType, address: typeof address === 'string' ? address : null };
}
