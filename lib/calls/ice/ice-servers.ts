import type { TurnLogin } from './turn-settings.ts';

/** One server, or several with the same login. */
export type IceServer = { readonly urls: readonly string[]; readonly username?: string; readonly credential?: string };

const NO_RELAY = 'This room has no usable TURN relay. Turn off “Hide my IP address on calls” to join the call.';

/** Most TURN relays also answer STUN requests at the same address. */
export function stunFromTurnUrl(url: string): string | null {
  const [, address] = /^turn:([^?]+)/i.exec(url.trim()) ?? [];
  return address ? `stun:${address.trim()}` : null;
}

export function relayServerIceServers({ urls, username, credential }: TurnLogin): readonly IceServer[] {
  const stun = new Set(urls.flatMap((url) => stunFromTurnUrl(url) ?? []));
  return [...Array.from(stun, (url) => ({ urls: [url] })), { urls, username, credential }];
}

/** Replaces all STUN servers by the person's own. */
export function applyStunOverride(servers: readonly IceServer[], addresses: readonly string[]): readonly IceServer[] {
  if (addresses.length === 0) return servers;
  const others = servers.map((server) => ({ ...server, urls: server.urls.filter((url) => !/^stuns?:/i.test(url)) }));
  return [{ urls: addresses }, ...others.filter(({ urls }) => urls.length > 0)];
}

export const isTurnServer = ({ urls, username, credential }: IceServer): boolean =>
  urls.some((url) => /^turns?:/i.test(url)) && Boolean(username && credential);

/** Allows connections only over relays. Throws the sentence that is shown when there is no relay. */
export function relayOnlyIceConfig(servers: readonly IceServer[]): RTCConfiguration {
  const relays = servers.filter(isTurnServer);
  if (relays.length === 0) throw new Error(NO_RELAY);
  return { iceServers: forEngine(relays), iceTransportPolicy: 'relay' };
}

/** The engine's type requires lists that could be changed. */
export const forEngine = (servers: readonly IceServer[]): RTCIceServer[] =>
  servers.map(({ urls, ...login }) => ({ ...login, urls: [...urls] }));
