/** Blossom file servers keep a blob under its SHA-256. */

/** Throws the sentence that the person sees beside the address. */
export function blossomOrigin(address: string): string {
  const text = address.trim();
  const url = URL.canParse(text) ? new URL(text) : null;
  if (url?.protocol !== 'https:') throw new Error('The Blossom server must be an https URL.');
  if (url.username || url.password) throw new Error('The Blossom server must not carry credentials.');
  if (url.pathname !== '/' || url.search || url.hash) {
    throw new Error('The Blossom server must be an origin only, without a path, query or fragment.');
  }
  return url.origin;
}

/** A server's name in authorisations. It has no port. */
export const serverHost = (origin: string): string => new URL(origin).hostname;

/** In lower case. */
export function blobHash(text: string): string {
  if (!/^[0-9a-f]{64}$/i.test(text)) throw new Error('The blob hash must be 64 hex characters.');
  return text.toLowerCase();
}

/** Throws when a server names a place for the blob that is not its own, or not the blob's. */
export function checkBlobLocation(url: URL, origin: string, hash: string): void {
  if (url.origin !== origin || url.search || url.hash || url.username || url.password) {
    throw new Error('The server put the blob somewhere other than itself.');
  }
  const segment = url.pathname.replace(/\/+$/, '').split('/').at(-1) ?? '';
  if (!segment.startsWith(hash) || !/^(?:\.[a-z0-9]{1,10})?$/.test(segment.slice(hash.length))) {
    throw new Error('The server did not address the blob by its hash.');
  }
}

/** The one address of a blob on one of the servers, without extension; null when the given one is none. */
export function canonicalBlobUrl(address: string, hash: string, servers: readonly string[]): string | null {
  try {
    const url = new URL(address);
    const name = blobHash(hash);
    if (url.protocol !== 'https:' || !servers.some((server) => originOrNull(server) === url.origin)) return null;
    checkBlobLocation(url, url.origin, name);
    const path = url.pathname.replace(/\/+$/, '');
    return url.origin + path.slice(0, path.lastIndexOf('/') + 1) + name;
  } catch {
    return null;
  }
}

export function originOrNull(server: string): string | null {
  try {
    return blossomOrigin(server);
  } catch {
    return null;
  }
}

/**
 * The origin that is offered when one of the program's file servers refuses a file. Null for a server of the person's own, and
 * where there is no other.
 */
export function nextServer(refusing: string, servers: readonly string[]): string | null {
  const origins = servers.flatMap((server) => originOrNull(server) ?? []);
  const origin = originOrNull(refusing) ?? '';
  const at = origins.indexOf(origin);
  const next = origins[(at + 1) % origins.length];
  return at < 0 || next === undefined || next === origin ? null : next;
}
