/*
 * Answers requests for logins to a TURN server, which come as encrypted events over relays.
 * `startCallRelayNode` holds a socket to each relay, checks and opens a request, passes its path,
 * body and signer to the function from `createNodeAnswers`, and sends the encrypted reply over the
 * same socket. Both halves share the set of codes: `link` adds one and a claim uses it up. A code
 * brings a pairing, a pairing obtains a grant, and a grant yields short logins. All this is in
 * memory, so after a restart just the pairing from the options is left.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { isStandardNode, readCallAccess } from '../lib/call-relay-node/call-access.ts';
import { isRecord } from '../lib/check.ts';
import { conversationKey, encryptNip44, openNip44Object } from '../lib/crypto/nip44.ts';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../lib/flow/clock.ts';
import { type NostrEvent, readEvent, signEvent, tagValue } from '../lib/nostr/event.ts';
import { verifyEventUncached } from '../lib/nostr/event-verifier.ts';
import type { OpenSocket, RelaySocket } from '../lib/nostr/relay-client.ts';

export type CallRelayNodeOptions = {
  /** The node's own. Its public key stands in the address. */
  readonly secretKey: Uint8Array;
  /** The holder of this key may hand out access. The id has 43 characters of base64url. Others pair it by its links. */
  readonly pairing?: { readonly id: string; readonly publicKey: string };
  /** The node listens there: `wss://` addresses. */
  readonly relays: readonly string[];
  /** The TURN server, which takes logins that are signed with the secret. */
  readonly turn: { readonly urls: readonly string[]; readonly secret: string };
  readonly now?: () => Seconds;
  /** Called with each request, without its secrets. */
  readonly log?: (line: string) => void;
  /** Called with the number of relays to which the node is connected. */
  readonly connected?: (relays: number) => void;
  /** For relays that stand on this computer under another name. */
  readonly openSocket?: OpenSocket;
};

type Grant = {
  readonly pairing: string;
  readonly scope: string;
  readonly token: string;
  expiresAt: Seconds;
  /**
   * Once true, the token alone no longer suffices: the caller's key must be among the grant's
   * devices.
   */
  sealed: boolean;
  /**
   * The number of the last update that was applied. It begins at -1, so that a first update with 0
   * is accepted.
   */
  revision: number;
};
type Answer = { readonly status: number; readonly body: object };

const REQUEST = 24_181;
const ANSWER = 24_182;
const CARD = 24_183;
const SIGN_IN = 22_242;
const ANSWER_SECONDS = 30;
const LOGIN_SECONDS = 360;
const GRANT_SECONDS = 30 * 24 * 60 * 60;
const MOST_DEVICES = 64;
const AGAIN_MS = 1000;

/**
 * Each relay's address is encoded, so that a `?` or `&` within it does not break up the query.
 */
export const nodeEndpoint = (publicKey: string, relays: readonly string[]): string =>
  `wirrel://${publicKey}?${relays.map((relay) => `relay=${encodeURIComponent(relay)}`).join('&')}`;

/** What a call-relay node says to programs that ask for access and logins. The media go through the TURN server. */
export function startCallRelayNode(options: CallRelayNodeOptions) {
  const {
    secretKey,
    relays,
    now = () => Math.floor(Date.now() / 1000),
    log = () => {},
    connected = () => {},
  } = options;
  const { openSocket = (url) => new WebSocket(url) } = options;
  const publicKey = publicKeyOf(secretKey);
  const endpoint = nodeEndpoint(publicKey, relays);
  const codes = new Set<string>();
  const answer = createNodeAnswers({ ...options, codes, endpoint, now });
  const answered = new Set<string>();
  const lines = new Map<string, RelaySocket>();
  // Relays that have answered the subscription with EOSE, which says more than an open socket. As
  // a set, it counts a relay once even if a second EOSE follows the sign-in.
  const open = new Set<string>();
  let isClosed = false;

  function dial(url: string): void {
    if (isClosed) return;
    const socket = openSocket(url);
    lines.set(url, socket);
    // Requests from before this moment are not asked for. The subscription has a fixed name, so
    // sending it again replaces the earlier one.
    const listen = () =>
      socket.send(JSON.stringify(['REQ', 'requests', { kinds: [REQUEST], '#p': [publicKey], since: now() }]));
    socket.onopen = listen;
    socket.onmessage = ({ data }) => {
      // What `about` holds depends on the type: the challenge for AUTH, the name of the
      // subscription for EOSE and EVENT.
      const [type, about, more] = JSON.parse(String(data));
      if (type === 'EOSE') {
        open.add(url);
        connected(open.size);
      }
      if (type === 'AUTH') {
        const tags = [
          ['relay', url],
          ['challenge', about],
        ];
        socket.send(
          JSON.stringify(['AUTH', signEvent({ kind: SIGN_IN, created_at: now(), tags, content: '' }, secretKey)]),
        );
        // The relay may have turned down the request that was sent before the sign-in. Frames
        // arrive in order, so this one reaches it after the signed answer.
        listen();
      }
      if (type === 'EVENT') hear(readEvent(more), socket);
    };
    socket.onclose = () => {
      // A dial that failed before EOSE was not counted, so it reports no change.
      if (open.delete(url)) connected(open.size);
      setTimeout(() => dial(url), AGAIN_MS);
    };
  }

  /** The same request comes over each relay. The first one brings the answer. */
  function hear(event: NostrEvent | null, socket: RelaySocket): void {
    const isTimely = event && Number(tagValue(event, 'expiration')) > now();
    if (event?.kind !== REQUEST || !isTimely || !verifyEventUncached(event) || answered.has(event.id)) return;
    // Noted only after the signature was verified: a false event that bears the id of a real
    // request cannot keep that one from being answered.
    answered.add(event.id);
    const key = conversationKey(secretKey, event.pubkey);
    const request = openNip44Object(event.content, key);
    if (request?.v !== 1 || typeof request.path !== 'string' || !isRecord(request.body)) return;
    const { status, body } = answer(request.path, request.body, event.pubkey);
    log(`${request.path} ${status}`);
    const tags = [
      ['p', event.pubkey],
      ['e', event.id],
      ['expiration', String(now() + ANSWER_SECONDS)],
    ];
    const content = encryptNip44(JSON.stringify({ v: 1, status, body }), key);
    socket.send(JSON.stringify(['EVENT', signEvent({ kind: ANSWER, created_at: now(), tags, content }, secretKey)]));
  }

  for (const url of relays) dial(url);
  return {
    endpoint,
    /** Pairs the person who opens it first, within six minutes. */
    link(): string {
      const code = randomToken();
      codes.add(code);
      const fields = { v: 1, code, expiresAt: now() + 360, endpoint };
      return `quendle://join#wirrel=${Buffer.from(JSON.stringify(fields)).toString('base64url')}`;
    },
    close() {
      // Set before the sockets close, because each close starts a timer that dials again; `dial`
      // then returns at once.
      isClosed = true;
      for (const socket of lines.values()) socket.close();
    },
  };
}

/** The same without relays: what the node says to the signer of a request. */
export function createNodeAnswers(
  needs: Pick<CallRelayNodeOptions, 'secretKey' | 'pairing' | 'turn'> & {
    readonly endpoint: string;
    /** Each pairs one person. */
    readonly codes?: Set<string>;
    now(): number;
  },
) {
  const { secretKey, pairing, codes, turn, endpoint, now } = needs;
  /** Keys by the ids of their pairings. */
  const owners = new Map(pairing && [[pairing.id, pairing.publicKey]]);
  const grants = new Map<string, Grant>();
  /** By the grant's token: keys of devices. */
  const devices = new Map<string, Set<string>>();
  const refuse = (status: number): Answer => ({ status, body: {} });
  const give = (body: object): Answer => ({ status: 200, body });

  // Signed anew for each reply that carries it, and dated to expire after 600 seconds.
  const announcement = () => {
    const tags = [['expiration', String(now() + 600)]];
    const content = '{"profile":"wirrel-standard-v1","v":1}';
    return signEvent({ kind: CARD, created_at: now(), tags, content }, secretKey);
  };

  function claim(code: string, caller: string): Answer {
    // `delete` tells whether the code was there, so the check and the using up are one step, and a
    // second claim with the same code gets 403.
    if (!codes?.delete(code)) return refuse(403);
    const id = randomToken();
    owners.set(id, caller);
    return give({ version: 1, id, endpoint });
  }

  function unpair(id: string): Answer {
    owners.delete(id);
    // The grants of a pairing end with it. A map may lose entries while it is being walked
    // through.
    for (const grant of grants.values()) if (grant.pairing === id) grants.delete(grant.token);
    return give({ removed: true });
  }

  function access(by: string, scope: string): Answer {
    // A grant is reused only if it outlasts a login made now. At 1000, one that ends at 1300 is
    // passed over, as 1300 is not above 1360, and a new one is made that ends at 2593000. The old
    // token works until its own end.
    const held = [...grants.values()].find((grant) => grant.scope === scope && grant.expiresAt > now() + LOGIN_SECONDS);
    const expiresAt = now() + GRANT_SECONDS;
    const grant = held ?? { pairing: by, scope, token: randomToken(), expiresAt, sealed: false, revision: -1 };
    grants.set(grant.token, grant);
    const given = { v: 1, endpoint, token: grant.token, expiresAt: grant.expiresAt, node: announcement() };
    // The reply is read back with the check from the library. A node set up with an unfit address
    // fails here and hands out nothing.
    const read = readCallAccess(given);
    if (!read || !isStandardNode(read)) throw new Error('The node’s own address is not sound.');
    return give(given);
  }

  function update(grant: Grant, body: Readonly<Record<string, unknown>>): Answer {
    // An equal number is refused too, so an update that arrives twice or late does not undo a
    // newer one.
    if (Number(body.revision) <= grant.revision) return refuse(409);
    grant.revision = Number(body.revision);
    const listed = devices.get(grant.token) ?? new Set();
    devices.set(grant.token, listed);
    // Removal goes first to make room. With 64 devices listed, taking one out and adding another
    // works; the other way round, the new one would be left out. Keys beyond the limit are skipped
    // without an error, and `devices` in the reply shows how many are listed.
    for (const key of keysOf(body.remove)) listed.delete(key);
    for (const key of keysOf(body.add)) if (listed.size < MOST_DEVICES) listed.add(key);
    // Sealing goes one way: a later update without `seal` leaves the grant sealed.
    grant.sealed ||= body.seal === true;
    return give({ v: 1, sealed: grant.sealed, enforced: grant.sealed, devices: listed.size });
  }

  function login(grant: Grant, caller: string): Answer {
    const expiresAt = now() + LOGIN_SECONDS;
    // a device is counted by its name, and has the same one for each login
    const name = createHmac('sha256', secretKey)
      .update(grant.token + caller)
      .digest('hex')
      .slice(0, 24);
    // The usual form for TURN servers with a shared secret: the end of validity and a name, with
    // an HMAC of both as the password. The server can check it without asking the node. At 1000
    // the username begins with `1360:`.
    const username = `${expiresAt}:${name}`;
    const credential = createHmac('sha1', turn.secret).update(username).digest('base64');
    const { urls } = turn;
    return give({ node: announcement(), urls, username, credential, expiresAt, accessExpiresAt: grant.expiresAt });
  }

  // `caller` must be the key whose signature was verified, as in `hear`; the checks below compare
  // it with owners and devices.
  return (path: string, body: Readonly<Record<string, unknown>>, caller: string): Answer => {
    const grant = grants.get(String(body.grant));
    // As a constant, `isLive` also tells TypeScript that `grant` is defined wherever it is tested
    // below.
    const isLive = grant !== undefined && grant.expiresAt > now();
    const isOwner = owners.get(String(body.pairing)) === caller;
    const mayEnter = isLive && (!grant.sealed || devices.get(grant.token)?.has(caller) === true);
    switch (path) {
      case '/v1/pairings/claim':
        return claim(String(body.code), caller);
      case '/v1/pairings/remove-self':
        // This path names the pairing in `id` and not in `pairing`, so `isOwner` does not apply
        // and the owner is looked up again.
        return owners.get(String(body.id)) === caller ? unpair(String(body.id)) : refuse(403);
      case '/v1/grants':
        return isOwner && typeof body.scope === 'string' ? access(String(body.pairing), body.scope) : refuse(403);
      case '/v1/grants/remove':
        // An unknown token is no error: the reply is 200 with `removed` false.
        return isOwner ? give({ removed: grants.delete(String(body.grant)) }) : refuse(403);
      case '/v1/grants/devices':
        return isOwner && isLive ? update(grant, body) : refuse(403);
      // No pairing is needed here: a caller who may use the grant can list further devices.
      case '/v1/grants/vouch': {
        if (!mayEnter) return refuse(403);
        const listed = devices.get(grant.token) ?? new Set();
        devices.set(grant.token, listed);
        const added = keysOf(body.add).filter((key) => !listed.has(key));
        for (const key of added) listed.add(key);
        return give({ v: 1, added: added.length });
      }
      case '/v1/credentials':
        return mayEnter ? login(grant, caller) : refuse(403);
      default:
        return refuse(404);
    }
  };
}

/**
 * 32 bytes make 43 characters, the length that the options ask of a pairing's id.
 */
const randomToken = () => randomBytes(32).toString('base64url');
/**
 * Anything but an array counts as empty, so an update may leave out `add` or `remove`.
 */
const keysOf = (value: unknown): readonly string[] => (Array.isArray(value) ? value.map(String) : []);
