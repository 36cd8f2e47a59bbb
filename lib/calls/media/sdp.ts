/** Identifies the connection that a description belongs to, and its present network path. */
export type DescribedSession = { readonly id: string; readonly ufrag: string };

export function sdpSession(sdp: string): DescribedSession | null {
  const id = /^o=\S+ (\S+)/m.exec(sdp)?.[1];
  const ufrag = /^a=ice-ufrag:(\S+)/m.exec(sdp)?.[1];
  return id && ufrag ? { id, ufrag } : null;
}

/** Whether the far side has made another connection, and not only found another path for the same one. */
export const isNewSession = (before: DescribedSession | null, now: DescribedSession | null): boolean =>
  before !== null && now !== null && before.id !== now.id && before.ufrag !== now.ufrag;

/** Whether two descriptions are the same, except for addresses that were found meanwhile. */
export const sameDescription = (a: string, b: string): boolean => withoutAddresses(a) === withoutAddresses(b);

const withoutAddresses = (sdp: string): string =>
  sdp
    .split(/\r?\n/)
    .filter((line) => line && !/^a=(candidate:|end-of-candidates|rtcp:)/.test(line))
    .map((line) =>
      line
        .replace(/^(o=\S+ \S+) \S+/, '$1')
        .replace(/^(m=\S+) \S+/, '$1')
        .replace(/^c=.*/, 'c='),
    )
    .join('\n');

/** The id that the far side gave the track in this section. The engine here may use another one. */
export function sentTrackId(sdp: string, mid: string): string | null {
  const section = sdp.split(/^m=/m).find((each) => /^a=mid:(\S+)/m.exec(each)?.[1] === mid);
  return /^a=msid:\S+ (\S+)/m.exec(section ?? '')?.[1] ?? null;
}

/** Firefox keeps the `rtcp-fb` lines of codecs that were taken out of a section. Chromium refuses such a description. */
export const withoutStrayFeedback = (sdp: string): string =>
  sdp
    .split(/^(?=m=)/m)
    .map((section) => {
      const [, , , ...offered] = (/^m=.*/.exec(section)?.[0] ?? '').split(' ');
      return section.replace(/^a=rtcp-fb:(\S+).*\r?\n/gm, (line, codec) =>
        ['*', ...offered].includes(codec) ? line : '',
      );
    })
    .join('');
