import { isHexKeyInAnyCase } from '../../../lib/check.ts';
import { normalizeRelayUrlOrText } from '../../../lib/nostr/relay-url.ts';

/** Where a remote signer listens, as a `bunker:` link says it. */
export type SignerPointer = {
  /** The signer's own key, which is not always the person's. */
  readonly pubkey: string;
  readonly relays: readonly string[];
  /** Serves one connection. */
  readonly secret?: string | undefined;
};

const RELAY = /^wss?:\/\//i;

/** Codes in capitals are smaller, so some signers write them. */
export const isBunkerUri = (text: string): boolean => /^bunker:\/\//i.test(text);

export const isNostrConnectUri = (text: string): boolean => /^nostrconnect:\/\//i.test(text);

/** The host and the query of a link with a key for a host. Scheme and key may be in any case: QR codes like capitals. */
function readLink(text: string, scheme: string): { readonly host: string; readonly query: URLSearchParams } | null {
  const [whole, found, host = '', query = ''] = /^([a-z]+):\/\/([^/?#]*)\/?(?:\?([^#]*))?$/i.exec(text.trim()) ?? [];
  return whole && found?.toLowerCase() === scheme ? { host, query: new URLSearchParams(query) } : null;
}

/** Null for a text that is no such link. */
export function parseBunkerLink(text: string): SignerPointer | null {
  const link = readLink(text, 'bunker');
  if (!link || !isHexKeyInAnyCase(link.host)) return null;
  const relays = relaysIn(link.query);
  if (relays.length === 0 || !relays.every((relay) => RELAY.test(relay))) return null;
  return { pubkey: link.host.toLowerCase(), relays, secret: link.query.get('secret') || undefined };
}

export type PairingInvitation = {
  readonly clientPubkey: string;
  /** The answer that carries it comes from a signer that read this link. */
  readonly secret: string;
  readonly relays: readonly string[];
  readonly perms?: readonly string[];
  readonly appName?: string;
  readonly appUrl?: string;
};

/** Our own link, which the person lets their signer read. */
export function buildNostrConnectUri(invitation: PairingInvitation): string {
  const { clientPubkey, secret, perms = [], appName, appUrl } = invitation;
  if (!isHexKeyInAnyCase(clientPubkey)) throw new Error('invalid-client-pubkey');
  const relays = checkRelays(withoutBlanks(invitation.relays));
  if (!secret) throw new Error('nostrconnect-secret-required');
  const query = relayQuery(relays);
  query.append('secret', secret);
  if (perms.length > 0) query.append('perms', perms.join(','));
  if (appName) query.append('name', appName);
  if (appUrl) query.append('url', appUrl);
  return `nostrconnect://${clientPubkey}?${query}`;
}

/** Throws the code that the sign-in screen explains. */
export function parseNostrConnectLink(
  text: string,
  clientPubkey: string,
): { readonly relays: readonly string[]; readonly secret: string } {
  const link = readLink(text, 'nostrconnect');
  if (!link) throw new Error('invalid-nostrconnect-uri');
  if (link.host.toLowerCase() !== clientPubkey) throw new Error('nostrconnect-client-pubkey-mismatch');
  const relays = checkRelays(relaysIn(link.query));
  const secret = link.query.get('secret');
  if (!secret) throw new Error('nostrconnect-secret-required');
  return { relays: [...new Set(relays)], secret };
}

/** The link by which a signer that answered our own link is found again. */
export function buildBunkerUriFromNostrConnectUri(link: string, signerPubkey: string): string {
  if (!isHexKeyInAnyCase(signerPubkey)) throw new Error('invalid-signer-pubkey');
  const { query } = readLink(link, 'nostrconnect') ?? {};
  if (!query) throw new Error('invalid-nostrconnect-uri');
  return bunkerLink({ pubkey: signerPubkey, relays: checkRelays(relaysIn(query)), secret: query.get('secret') ?? '' });
}

/** The same link with one relay more, where ours does not stand in it. */
export function withRelay(link: string, relay: string): string {
  const relays = parseBunkerLink(link)?.relays;
  const known = relays?.map(normalizeRelayUrlOrText).includes(normalizeRelayUrlOrText(relay));
  return !relays || known ? link : withRelays(link, [...relays, relay]);
}

/** The same signer on other relays. What else the link says stays. */
export function withRelays(link: string, relays: readonly string[]): string {
  const { host, query } = readLink(link, 'bunker') ?? {};
  if (!host || !query) throw new Error('invalid-bunker-uri');
  const next = relayQuery(relays);
  for (const [name, value] of query) if (name !== 'relay') next.append(name, value);
  return `bunker://${host.toLowerCase()}?${next}`;
}

function bunkerLink({ pubkey, relays, secret }: SignerPointer): string {
  const query = relayQuery(relays);
  if (secret) query.append('secret', secret);
  return `bunker://${pubkey.toLowerCase()}?${query}`;
}

const relayQuery = (relays: readonly string[]) => new URLSearchParams(relays.map((relay) => ['relay', relay]));

const relaysIn = (query: URLSearchParams) => withoutBlanks(query.getAll('relay'));

const withoutBlanks = (relays: readonly string[]) => relays.map((relay) => relay.trim()).filter(Boolean);

function checkRelays(relays: readonly string[]): readonly string[] {
  if (relays.length === 0) throw new Error('relay-url-required');
  if (!relays.every((relay) => RELAY.test(relay))) throw new Error('invalid-relay-url');
  return relays;
}
