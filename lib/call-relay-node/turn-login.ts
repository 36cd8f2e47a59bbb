/*
 * Gets a short-lived TURN login from a node in exchange for a call access, and accepts nothing
 * from the answer unchecked. The access is tested against the clock and the pairing first, so a
 * hopeless one costs no request. The answer then passes through one reader, which checks who sent
 * it, where its addresses lead and how long it lasts. For the person's own node, the addresses may
 * finally be replaced by local ones. No state is kept between calls.
 */
import { isWholeNumber } from '../check.ts';
import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type CallAccess, isPrivateNode, type NodePairing, readNodeAnnouncement, readPeerCard } from './call-access.ts';
import { isNodeAddress, parseNodeAddress } from './node-address.ts';
import type { AskNode } from './node-request.ts';
import { isOwnIpv4, isPublicIpv4 } from './public-ipv4.ts';
import { statusOf, WirrelRequestError } from './request-error.ts';

/** The login by which this device uses a node's TURN server for a few minutes. Times in whole seconds. */
export type NodeTurnLogin = {
  /**
   * The peer card or announcement that came with the login. It is left out when the answer held
   * neither in readable form.
   */
  readonly node?: NostrEvent;
  readonly urls: readonly string[];
  readonly username: string;
  readonly credential: string;
  readonly expiresAt: Seconds;
  /**
   * Lies at or after `expiresAt`, since a login may not outlast the access behind it.
   */
  readonly accessExpiresAt: Seconds;
};

export type LocalAddress = { readonly host: string; readonly port: number };

export type TurnLoginNeeds = {
  readonly ask: AskNode;
  readonly clock: Clock;
  /** The device's key for nodes. */
  readonly deviceSecret: Uint8Array;
  /**
   * The node counts as the person's own when this endpoint equals that of the access. With null,
   * no node does.
   */
  readonly pairing: NodePairing | null;
  /** Accepts servers on this computer, too, which only tests use. */
  readonly loopbackTurn?: boolean | undefined;
  /** The local address of this computer's own relay, since the router may not lead back to its public one. */
  readonly localTurn?: LocalAddress | null | undefined;
};

const PRIVATE_NODE = 'Pair your own Wirrel node to use private call access.';
export const NOT_AVAILABLE = 'The call relay shared in this room is not available right now.';
const EXPIRED = 'Wirrel call access has expired.';
const WRONG_NODE = 'Invalid Wirrel node answer.';
const WRONG_ANSWER = 'Invalid Wirrel relay answer.';

const LOGIN_SECONDS = 360;
/**
 * Thirty days and a minute, 2,592,060 seconds. It bounds the access before the request and again
 * in the answer.
 */
export const LONGEST_ACCESS_SECONDS = 30 * 24 * 60 * 60 + 60;

const STANDARD_URL = /^turn:(?<host>[\d.]+):(?<port>\d{4,5})\?transport=(?:udp|tcp)$/;
const PEER_URL = /^turns?:[a-z\d.-]{1,253}:\d{2,5}\?transport=(?:udp|tcp)$/i;

/** Throws the sentence that says why there is no login. */
export async function fetchWirrelTurnCredentials(access: CallAccess, needs: TurnLoginNeeds): Promise<NodeTurnLogin> {
  const { ask, clock, deviceSecret, pairing, localTurn } = needs;
  const isOwn = pairing?.endpoint === access.endpoint;
  if (!isOwn && isPrivateNode(access)) throw new Error(PRIVATE_NODE);
  const now = nowSeconds(clock);
  // Status 403 makes this look to callers like a refusal by the node itself.
  if (access.expiresAt <= now || access.expiresAt > now + LONGEST_ACCESS_SECONDS) {
    throw new WirrelRequestError(403, isOwn ? EXPIRED : NOT_AVAILABLE);
  }
  try {
    const answer = await ask(access.endpoint, '/v1/credentials', { grant: access.token }, deviceSecret);
    // Reads the clock again, because time may have passed while the node was answering.
    const login = readLogin(answer, access, { now: nowSeconds(clock), isOwn, loopback: needs.loopbackTurn === true });
    // Takes the local addresses just for an own node that sent an announcement, which is read as
    // of its own creation time. The username and credential stay those of the node.
    const isHere = isOwn && localTurn && login.node && readNodeAnnouncement(login.node, login.node.created_at);
    return isHere ? { ...login, urls: checkWirrelRelayAnswer(localTurn) } : login;
  } catch (error) {
    // Errors of the own node keep their sentence, which its owner can act on. For a node of
    // someone else, the sentence is replaced but the status stays, or is 0 when a check of the
    // answer failed.
    if (isOwn) throw error;
    throw new WirrelRequestError(statusOf(error), NOT_AVAILABLE);
  }
}

/** The addresses of a relay on this computer. */
export function checkWirrelRelayAnswer({ host, port }: LocalAddress): readonly string[] {
  if (!isOwnIpv4(host) || !isOpenPort(port)) throw new Error(WRONG_ANSWER);
  return ['udp', 'tcp'].map((transport) => `turn:${host}:${port}?transport=${transport}`);
}

export const isOpenPort = (port: unknown): port is number => isWholeNumber(port) && port >= 1024 && port <= 65_535;

type Reading = { readonly now: Seconds; readonly isOwn: boolean; readonly loopback: boolean };

function readLogin(answer: Readonly<Record<string, unknown>>, { endpoint }: CallAccess, reading: Reading) {
  const { now, isOwn, loopback } = reading;
  const isByKey = isNodeAddress(endpoint);
  const card = readPeerCard(answer.node, now);
  const announcement = isByKey && !card ? readNodeAnnouncement(answer.node, now) : null;
  const node = card ?? announcement;
  const isFromNode = !isByKey || node?.pubkey === parseNodeAddress(endpoint).publicKey;
  // A node addressed by its key must prove to be that key. If it belongs to someone else, a peer
  // card will not do and it must send an announcement. An endpoint that is a web address has no
  // key to compare.
  if (!isFromNode || (isByKey && !isOwn && !announcement)) throw new Error(WRONG_NODE);

  const { urls, username, credential, expiresAt, accessExpiresAt } = answer;
  const areTexts = Array.isArray(urls) && urls.length > 0 && urls.length <= 3 && urls.every(isText);
  // An announcement calls for the strict check of one public IPv4 host. Otherwise the endpoint
  // decides which addresses pass.
  const areUrls = areTexts && (announcement ? areStandard(urls, loopback) : urls.every(urlCheck(endpoint, isByKey)));
  const isTimely =
    isWholeNumber(expiresAt) &&
    isWholeNumber(accessExpiresAt) &&
    expiresAt > now &&
    expiresAt <= now + LOGIN_SECONDS &&
    accessExpiresAt >= expiresAt &&
    accessExpiresAt <= now + LONGEST_ACCESS_SECONDS;
  // The username must begin with the expiry, as in "1767225900:" followed by 24 hex digits, so the
  // two cannot disagree. The credential has the length of 20 bytes in Base64.
  const isLogin =
    isText(username) &&
    isText(credential) &&
    /^\d+:[0-9a-f]{24}$/.test(username) &&
    username.startsWith(`${expiresAt}:`) &&
    /^[A-Za-z\d+/]{27}=$/.test(credential);
  if (!areUrls || !isTimely || !isLogin) throw new Error(WRONG_ANSWER);
  return { ...(node && { node }), urls, username, credential, expiresAt, accessExpiresAt };
}

const isText = (value: unknown): value is string => typeof value === 'string';

/** Whether the addresses lead to one relay, over UDP, TCP or both. */
function areStandard(urls: readonly string[], loopback: boolean): boolean {
  // An address of the wrong shape becomes an empty object, whose missing host fails the checks
  // below.
  const places = urls.map((url) => STANDARD_URL.exec(url)?.groups ?? {});
  const [{ host } = {}] = places;
  const isReached = host !== undefined && (isPublicIpv4(host) || (loopback && host === '127.0.0.1'));
  return (
    urls.length <= 2 &&
    new Set(urls).size === urls.length &&
    isReached &&
    places.every((place) => place.host === host && isOpenPort(Number(place.port)))
  );
}

/**
 * An endpoint with a web address may name just these three addresses on its own host, in any
 * selection.
 */
function urlCheck(endpoint: string, isByKey: boolean): (url: string) => boolean {
  if (isByKey) return (url) => PEER_URL.test(url);
  const { hostname } = new URL(endpoint);
  const own = [
    `turn:${hostname}:3478?transport=udp`,
    `turn:${hostname}:3478?transport=tcp`,
    `turns:${hostname}:5349?transport=tcp`,
  ];
  return (url) => own.includes(url);
}
