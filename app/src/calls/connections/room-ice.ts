import { isStunServer } from '../../../../lib/config/endpoints.ts';

/** Earlier versions wrote their own server into every link, when the person had named none. */
const isFormerDefault = (urls: readonly string[]) => urls.length === 1 && /^stun:[^:]+:19302$/i.test(urls[0] ?? '');

/**
 * The servers that a room's calls use: those of its link, or the program's own. Relays that a link names come without a login, and
 * with one of them the engine would refuse to connect at all.
 */
export function roomIceServers(linkUrls: readonly string[], defaults: readonly string[]): readonly RTCIceServer[] {
  const named = isFormerDefault(linkUrls) ? [] : linkUrls.filter(isStunServer);
  return (named.length > 0 ? named : defaults).map((urls) => ({ urls }));
}
