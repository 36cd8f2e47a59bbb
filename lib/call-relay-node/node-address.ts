/** The address of a call-relay node that devices reach over Nostr relays. */
export type NodeAddress = { readonly publicKey: string; readonly relays: readonly string[] };

const LONGEST_ADDRESS = 2048;
const LONGEST_RELAY = 256;
const MOST_RELAYS = 4;
const WRONG_ADDRESS = 'Invalid Wirrel address.';
const WRONG_RELAY = 'Invalid Wirrel relay.';
const WRONG_ORIGIN = 'Wirrel needs a public HTTPS address.';

const PUBLIC_NAME = /^(?:[a-z\d](?:[a-z\d-]*[a-z\d])?\.)+[a-z\d](?:[a-z\d-]*[a-z\d])?$/;
const IP_LITERAL = /(?:^|\.)\d+$/;
const LOCAL_NAME = /(?:^|\.)(?:localhost|local|internal|invalid|test)$/;

export const isNodeAddress = (endpoint: string): boolean => endpoint.startsWith('wirrel:');

/** Throws the sentence that says what is wrong. */
export function parseNodeAddress(text: string): NodeAddress {
  const url = text.length <= LONGEST_ADDRESS ? URL.parse(text) : null;
  if (url?.protocol !== 'wirrel:' || !/^[0-9a-f]{64}$/.test(url.host) || hasMore(url) || url.hash) {
    throw new Error(WRONG_ADDRESS);
  }
  const named = [...url.searchParams];
  const isWhole = named.length > 0 && named.length <= MOST_RELAYS && named.every(([name]) => name === 'relay');
  if (!isWhole || !['', '/'].includes(url.pathname)) throw new Error(WRONG_ADDRESS);
  const relays = named.map(([, relay]) => normalRelay(relay));
  if (new Set(relays).size < relays.length) throw new Error(WRONG_RELAY);
  return { publicKey: url.host, relays: relays.sort() };
}

/** The normal form of an endpoint, for comparisons. Throws the sentence that says what is wrong. */
export function normaliseWirrelEndpoint(text: string): string {
  if (isNodeAddress(text)) {
    parseNodeAddress(text);
    return new URL(text).href;
  }
  const url = text.length <= LONGEST_ADDRESS ? URL.parse(text) : null;
  const isOrigin = url?.protocol === 'https:' && url.pathname === '/' && !hasMore(url) && !url.search && !url.hash;
  if (!isOrigin || !isPublicName(url.hostname)) throw new Error(WRONG_ORIGIN);
  return url.origin;
}

function normalRelay(text: string): string {
  const url = text.length <= LONGEST_RELAY ? URL.parse(text) : null;
  const isPlain = url?.protocol === 'wss:' && !hasMore(url) && !url.search && !url.hash;
  if (!isPlain || !isPublicName(url.hostname)) throw new Error(WRONG_RELAY);
  return url.href;
}

const hasMore = ({ username, password }: URL) => username !== '' || password !== '';
const isPublicName = (host: string) => PUBLIC_NAME.test(host) && !IP_LITERAL.test(host) && !LOCAL_NAME.test(host);
