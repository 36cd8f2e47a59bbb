import { readStunOverride } from '../../../../lib/calls/ice/stun-list.ts';
import { fetchTurnServers, type TimedLogin } from '../../../../lib/calls/ice/turn-credentials.ts';
import { loadCallRelayServer, type TurnLogin } from '../../../../lib/calls/ice/turn-settings.ts';
import type { RouteTier } from '../../../../lib/calls/peers/route-tier.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { NO_RELAY_HERE } from '../call-words.ts';
import { borrowPublicRelay } from '../public-relays/borrow-relay.ts';
import type { WindowPublicRelays } from '../public-relays/window-public-relays.ts';
import { type IceSources, iceConfiguration, oneAddress, serversOfLink } from './room-ice.ts';
import type { RoomRelays } from './room-relays.ts';

export type CallConnectionsNeeds = {
  readonly store: DeviceStore;
  readonly clock: Clock;
  /** Fetches from public web addresses. */
  readonly load: typeof fetch;
  /** The servers of the room's link, and the program's own. */
  readonly link: readonly string[];
  readonly defaults: readonly string[];
  readonly publicRelays: WindowPublicRelays;
  readonly roomRelays: RoomRelays;
  /** Others on the call do not learn where this device is. */
  readonly hidesAddress: boolean;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  /** Tells the person how a relay does that they have chosen. */
  notice(text: string): void;
};

/** The connections of one call, with the servers that help them. */
export type CallConnections = {
  openConnection(tier: RouteTier, device?: string): RTCPeerConnection;
  /** The connection to this device, or with null to the one that passes the media on. The one that stands, or else the last. */
  connectionTo(device: string | null): RTCPeerConnection | null;
  /** The next way that this one finds may lead over relays. */
  allowRelays(connection: RTCPeerConnection): void;
  /** A relay for calls is there, so members who cannot be reached directly may be reached through it. */
  readonly hasRelay: boolean;
  /** Others do not learn where this device is. */
  readonly hidesAddress: boolean;
  /** Told before the relay ends what it carries now: a new way has to stand by then. */
  onEnding?(findNewWays: () => void): void;
};

/** A login is asked for again long before the shortest one ends. */
const REFRESH_MS = 2_400_000;

/** Prepares the connections of a call. Throws the sentence to show when the call could reach no member. */
export async function prepareConnections(life: Life, needs: CallConnectionsNeeds): Promise<CallConnections> {
  const { store, clock, load, link, defaults, random, notice, roomRelays } = needs;
  const chosen = { own: loadCallRelayServer(store), stun: readStunOverride(store), hidesAddress: needs.hidesAddress };
  const opened = new Map<RTCPeerConnection, RouteTier>();
  const devices = new WeakMap<RTCPeerConnection, string>();
  /** The login of the program's own relay, if there is one, or of the public one that the person has chosen. */
  let login: TimedLogin | null = null;
  let publicLogin: TurnLogin | null = null;
  /** How members' relays are reached. Some networks let nothing else through than TCP. */
  let transport: 'udp' | 'tcp' = 'udp';

  const lent = () => publicLogin ?? (login && login.endsAt > clock.steadyMs() ? login : null);
  const members = () => roomRelays.logins.map((each) => oneAddress(each, transport));
  const sources = (): IceSources => ({ ...chosen, link, defaults, members: members(), lent: lent() });
  const configuration = (tier: RouteTier): RTCConfiguration => ({
    ...iceConfiguration(sources(), tier),
    // one way for all media, not one for each
    bundlePolicy: 'max-bundle',
  });

  async function borrow(): Promise<void> {
    login = (await fetchTurnServers(load, clock)) ?? login;
    apply();
  }

  async function borrowPublic(): Promise<void> {
    const relays = await needs.publicRelays();
    await borrowPublicRelay(life, {
      relays,
      clock,
      random,
      notice,
      hidesAddress: chosen.hidesAddress,
      apply(next) {
        publicLogin = next;
        apply();
      },
    });
  }

  const hasRelay = () => chosen.own !== null || roomRelays.logins.length > 0 || lent() !== null;

  /** Gives the new servers to all connections. Those that stand go on as they are, and look for their next way with them. */
  function apply(): void {
    for (const [connection, tier] of standing()) configure(connection, tier);
  }

  function configure(connection: RTCPeerConnection, tier: RouteTier): void {
    // without any relay, hidden connections keep the one that they have
    if (hasRelay() || !chosen.hidesAddress) connection.setConfiguration(configuration(tier));
  }

  function standing(): typeof opened {
    for (const connection of opened.keys()) if (connection.signalingState === 'closed') opened.delete(connection);
    return opened;
  }

  /** The next connection tries the other way when this one has found no relay. */
  function watchRelays(connection: RTCPeerConnection): void {
    let hasFound = false;
    connection.addEventListener('icecandidate', ({ candidate }) => {
      hasFound ||= candidate?.type === 'relay';
    });
    connection.addEventListener('icegatheringstatechange', () => {
      const hasAsked = opened.get(connection) === 'turn' || chosen.hidesAddress;
      if (connection.iceGatheringState !== 'complete' || !hasAsked || hasFound || members().length === 0) return;
      transport = transport === 'udp' ? 'tcp' : 'udp';
    });
  }

  life.onClose(roomRelays.onChange(apply));
  if (!chosen.own) {
    const asked = [
      roomRelays.prepare(chosen.hidesAddress).then(() => (roomRelays.logins.length > 0 ? undefined : borrowPublic())),
    ];
    if (serversOfLink(link).length === 0) {
      asked.push(borrow());
      life.onClose(every(clock, REFRESH_MS, () => void borrow()));
    }
    // the others begin with what there is
    if (chosen.hidesAddress) await Promise.all(asked);
  }
  try {
    configuration('direct');
  } catch (error) {
    throw new Error(`${messageOf(error)} ${NO_RELAY_HERE}`);
  }

  return {
    openConnection(tier, device) {
      const connection = new RTCPeerConnection(configuration(tier));
      standing().set(connection, tier);
      if (device !== undefined) devices.set(connection, device);
      watchRelays(connection);
      return connection;
    },
    connectionTo(device) {
      const all = [...standing().keys()].filter((each) => (devices.get(each) ?? null) === device);
      return all.findLast(({ connectionState }) => connectionState === 'connected') ?? all.at(-1) ?? null;
    },
    allowRelays(connection) {
      opened.set(connection, 'turn');
      configure(connection, 'turn');
    },
    get hasRelay() {
      return hasRelay();
    },
    hidesAddress: chosen.hidesAddress,
  };
}
