import {
  applyStunOverride,
  forEngine,
  type IceServer,
  isTurnServer,
  relayOnlyIceConfig,
  relayServerIceServers,
} from '../../../../lib/calls/ice/ice-servers.ts';
import type { RelayServerSettings, TurnLogin } from '../../../../lib/calls/ice/turn-settings.ts';
import type { RouteTier } from '../../../../lib/calls/peers/route-tier.ts';
import { isStunServer } from '../../../../lib/config/endpoints.ts';

/** All that may name servers for a room's calls. */
export type IceSources = {
  /** The room's link. */
  readonly link: readonly string[];
  /** The program's own. */
  readonly defaults: readonly string[];
  /** The person's relay, which comes first. */
  readonly own: RelayServerSettings | null;
  /** Relays that members of the room run. */
  readonly members: readonly TurnLogin[];
  /** A relay that lets this device in for a while. */
  readonly lent: TurnLogin | null;
  /** The person's STUN servers, in place of all others. */
  readonly stun: readonly string[];
  readonly hidesAddress: boolean;
};

/** Earlier versions wrote their own server into every link, when the person had named none. */
const isFormerDefault = (urls: readonly string[]) => urls.length === 1 && /^stun:[^:]+:19302$/i.test(urls[0] ?? '');

/**
 * The servers that a link names for its room. Relays come without a login there, and with one of them the engine would refuse to
 * connect at all.
 */
export const serversOfLink = (urls: readonly string[]): readonly string[] =>
  isFormerDefault(urls) ? [] : urls.filter(isStunServer);

/** A place at a relay is taken for each address of it, and a person has few places at one that a member runs. */
export const oneAddress = (login: TurnLogin, transport: 'udp' | 'tcp'): TurnLogin => {
  const urls = login.urls.filter((url) => url.endsWith(`?transport=${transport}`));
  return { ...login, urls: (urls.length > 0 ? urls : login.urls).slice(0, 1) };
};

function serversOf({ link, defaults, own, members, lent, stun }: IceSources): readonly IceServer[] {
  const relays = own ? [own] : members.length > 0 ? members : lent ? [lent] : [];
  const ofRelay = relays.flatMap(relayServerIceServers);
  const named = own ? [] : serversOfLink(link);
  // a relay mostly tells a device its address, too: then nobody else has to
  const others = named.length > 0 || ofRelay.length > relays.length ? named : defaults;
  return applyStunOverride([...others.map((url) => ({ urls: [url] })), ...ofRelay], stun);
}

/** How a connection is opened. Throws the sentence that is shown when it has to use a relay, and there is none. */
export function iceConfiguration(sources: IceSources, tier: RouteTier): RTCConfiguration {
  const servers = serversOf(sources);
  const { own, hidesAddress } = sources;
  if (hidesAddress) {
    // the first way over relays leads over one of them, the next one over both
    const standby = tier === 'turn' && own?.standby ? [own.standby] : [];
    return relayOnlyIceConfig([...servers, ...standby]);
  }
  return { iceServers: forEngine(tier === 'turn' ? servers : servers.filter((server) => !isTurnServer(server))) };
}
