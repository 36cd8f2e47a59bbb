/** Extensions of media packets. When engines use different numbers for them on one connection, sound or pictures do not arrive. */
const WATCHED = [
  'urn:ietf:params:rtp-hdrext:ssrc-audio-level',
  'urn:ietf:params:rtp-hdrext:toffset',
  'urn:3gpp:video-orientation',
];

type Kind = 'audio' | 'video';
type Section = { readonly mid: string; readonly kind: string; readonly extensions: ReadonlyMap<string, string> };

/** A transceiver whose extensions can be chosen. Few engines support this. */
type Adjustable = RTCRtpTransceiver & {
  getHeaderExtensionsToNegotiate(): readonly HeaderExtension[];
  setHeaderExtensionsToNegotiate(extensions: readonly HeaderExtension[]): void;
};
type HeaderExtension = { readonly uri: string; readonly direction: RTCRtpTransceiverDirection };

function sectionsOf(sdp: string): readonly Section[] {
  const [, ...sections] = sdp.split(/^m=/m);
  return sections.map((section) => ({
    mid: /^a=mid:(\S+)/m.exec(section)?.[1] ?? '',
    kind: /^\w+/.exec(section)?.[0] ?? '',
    extensions: new Map(
      Array.from(section.matchAll(/^a=extmap:(\d+)(?:\/\w+)? (\S+)/gm), ([, id = '', uri = '']) => [id, uri]),
    ),
  }));
}

/** By kind: the extensions in new sections whose number has another meaning in existing ones. */
export function collidingExtensions(
  sdp: string,
  standing: ReadonlySet<string>,
): ReadonlyMap<Kind, ReadonlySet<string>> {
  const found = new Map<Kind, Set<string>>([
    ['audio', new Set()],
    ['video', new Set()],
  ]);
  const sections = sectionsOf(sdp);
  for (const [, group = ''] of sdp.matchAll(/^a=group:BUNDLE (.*)$/gm)) {
    const members = sections.filter(({ mid }) => group.trim().split(' ').includes(mid));
    const taken = new Map(members.filter(({ mid }) => standing.has(mid)).flatMap(({ extensions }) => [...extensions]));
    for (const { mid, kind, extensions } of members) {
      if (standing.has(mid)) continue;
      for (const [id, uri] of extensions) {
        const before = taken.get(id);
        if (before && before !== uri && WATCHED.includes(uri)) found.get(kind as Kind)?.add(uri);
      }
    }
  }
  return found;
}

/** Disables conflicting extensions in sections that are not negotiated yet. */
export async function avoidCollisions(connection: RTCPeerConnection): Promise<void> {
  const places = connection.getTransceivers();
  const fresh = places.filter(
    (place): place is Adjustable => place.mid === null && 'setHeaderExtensionsToNegotiate' in place,
  );
  const standing = new Set(places.flatMap(({ mid }) => mid ?? []));
  if (fresh.length === 0 || standing.size === 0) return;
  const { sdp = '' } = await connection.createOffer();
  const colliding = collidingExtensions(sdp, standing);
  for (const place of fresh) {
    const uris = colliding.get(place.receiver.track.kind as Kind);
    if (!uris?.size) continue;
    const wanted = place.getHeaderExtensionsToNegotiate();
    place.setHeaderExtensionsToNegotiate(
      wanted.map((extension) => (uris.has(extension.uri) ? { ...extension, direction: 'stopped' } : extension)),
    );
  }
}
