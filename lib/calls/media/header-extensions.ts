type Kind = 'audio' | 'video';
type Section = {
  readonly mid: string;
  readonly kind: string;
  /** The extensions of its media packets. An engine that is about to fail gives two of them the same number. */
  readonly extensions: readonly (readonly [id: string, uri: string])[];
};

/** A transceiver whose extensions can be chosen. Few engines support this. */
type Adjustable = RTCRtpTransceiver & {
  getHeaderExtensionsToNegotiate(): readonly HeaderExtension[];
  setHeaderExtensionsToNegotiate(extensions: readonly HeaderExtension[]): void;
};
type HeaderExtension = { readonly uri: string; readonly direction: RTCRtpTransceiverDirection };

const isAdjustable = (place: RTCRtpTransceiver): place is Adjustable => 'setHeaderExtensionsToNegotiate' in place;

function sectionsOf(sdp: string): readonly Section[] {
  const [, ...sections] = sdp.split(/^m=/m);
  return sections.map((section) => ({
    mid: /^a=mid:(\S+)/m.exec(section)?.[1] ?? '',
    kind: /^\w+/.exec(section)?.[0] ?? '',
    extensions: Array.from(section.matchAll(/^a=extmap:(\d+)(?:\/\w+)? (\S+)/gm), ([, id = '', uri = '']) => [id, uri]),
  }));
}

/** An extension whose number means something else on the same connection. The engine refuses such a description. */
const collides = (taken: ReadonlyMap<string, string>, [id, uri]: Section['extensions'][number]): boolean =>
  (taken.get(id) ?? uri) !== uri;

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
    const taken = new Map(members.filter(({ mid }) => standing.has(mid)).flatMap(({ extensions }) => extensions));
    for (const { mid, kind, extensions } of members) {
      if (standing.has(mid)) continue;
      for (const extension of extensions) if (collides(taken, extension)) found.get(kind as Kind)?.add(extension[1]);
    }
  }
  return found;
}

/**
 * Both sides have made their first offer, and this side has to withdraw its own. The engine keeps its numbers for the sections
 * that have no place in the other offer, and can never offer them again unless it can leave extensions out.
 */
export function firstOffersCollide(connection: RTCPeerConnection, offer: string): boolean {
  if (connection.getTransceivers().every(isAdjustable)) return false;
  const [own, theirs] = [sectionsOf(connection.localDescription?.sdp ?? ''), sectionsOf(offer)];
  const taken = new Map(theirs.flatMap(({ extensions }) => extensions));
  const placesFor = (kind: string, sections: readonly Section[]) =>
    sections.filter((each) => each.kind === kind).length;
  return own.some(
    ({ kind, extensions }) =>
      placesFor(kind, own) > placesFor(kind, theirs) && extensions.some((extension) => collides(taken, extension)),
  );
}

/** Disables conflicting extensions in sections that are not negotiated yet. */
export async function avoidCollisions(connection: RTCPeerConnection): Promise<void> {
  const places = connection.getTransceivers();
  const fresh = places.filter((place): place is Adjustable => place.mid === null && isAdjustable(place));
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
