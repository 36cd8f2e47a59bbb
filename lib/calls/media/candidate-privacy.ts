/**
 * Removes private addresses from the engine's texts before they are sent. Beside an address that is seen from outside, the
 * engine names the one in the person's own network, which the far side does not need.
 */

const KEPT_TYPES = ['host', 'srflx', 'prflx', 'relay'];
const HIDDEN = new Map([
  ['raddr', '0.0.0.0'],
  ['rport', '0'],
]);
/** Component, priority and port. */
const NUMBERS = [1, 3, 5];

/** Null for a candidate that cannot be cleaned, and must not be sent. */
export function sanitiseCandidate(line: string): { readonly line: string; readonly address: string } | null {
  if (!line.startsWith('candidate:')) return null;
  const fields = line.split(' ');
  const [, , , , address, , typ, type] = fields;
  if (!address || typ !== 'typ' || !type || !KEPT_TYPES.includes(type) || fields.includes('')) return null;
  if (!NUMBERS.every((index) => /^\d+$/.test(fields[index] ?? ''))) return null;
  if (HIDDEN.has(fields.at(-1) ?? '')) return null;
  const clean = fields.map((field, index) => (index > 8 && HIDDEN.get(fields[index - 1] ?? '')) || field);
  return { line: clean.join(' '), address };
}

export function sanitiseSdpCandidates(sdp: string): string {
  const known = new Set<string>();
  const lines = sdp.split('\r\n').flatMap((line) => {
    if (!line.startsWith('a=candidate:')) return [line];
    const clean = sanitiseCandidate(line.slice(2));
    if (!clean) return [];
    known.add(clean.address.toLowerCase());
    return [`a=${clean.line}`];
  });
  return lines.map((line) => hideAddress(line, known)).join('\r\n');
}

/** A media section names a preferred address. It may contain none that the cleaned candidates do not have. */
function hideAddress(line: string, known: ReadonlySet<string>): string {
  const [, start, address] = /^(c=|a=rtcp:\d+ )IN IP[46] ([^\s/]+)/.exec(line) ?? [];
  return address === undefined || known.has(address.toLowerCase()) ? line : `${start}IN IP4 0.0.0.0`;
}
