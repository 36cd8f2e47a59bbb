/*
 * Holds what a node at home knows, its owner, rooms and grants, and answers requests by path and
 * caller. Handlers check a request first and pass lasting changes through one function, which
 * writes them to the journal and then applies them. At the start the journal is replayed through
 * the same code, so a restarted node reaches the same state. Tokens for calls are kept in memory
 * only. The service key, pairing codes and call logins derive from one secret, and the mood is
 * consulted during requests, so a test can change it while the node runs.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { isRecord } from '../lib/check.ts';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../lib/flow/clock.ts';
import { type NodeGrant, type NodeReset, parseNodeAccessEvent } from '../lib/node-grants/access-event.ts';
import { type NostrEvent, signEvent, tagValue } from '../lib/nostr/event.ts';
import type { Journal } from './event-journal.ts';

type Fields = Readonly<Record<string, unknown>>;
export type NodeAnswer = { readonly status: number; readonly body: object };

/** Changes that the node must still know after its process has ended. */
export type NodeChange =
  | { readonly owner: string }
  | { readonly enrolled: { readonly room: string; readonly authority: string; readonly ends?: number } }
  | { readonly access: NostrEvent }
  | { readonly closing: { readonly room: string; readonly closure: NostrEvent; readonly deadline: Seconds } };

export type NodeRoom = {
  readonly authority: string;
  /**
   * Infinity when the enrolment named no end.
   */
  readonly ends: number;
  /**
   * By grant id. A newer version of a grant keeps the place of the old one, so the order is that
   * in which the ids first came.
   */
  readonly grants: Map<string, NodeGrant>;
  reset: NodeReset | null;
  /**
   * Set from the request to close onwards. The room counts as over only once the deadline is
   * reached.
   */
  closing: { readonly closure: NostrEvent; readonly deadline: Seconds } | null;
  /** Ids of what was said there. */
  readonly events: Set<string>;
};

/** What the node does wrong, at the moment. */
export type NodeMood = {
  /** Answers in its place, before or after the deed. It may throw, as when the node is off, or keep the request waiting. */
  answer?: (path: string, deed: () => Response) => Response | Promise<Response>;
  /** Removed members stay in. */
  ignoresRevocations?: boolean;
  /** Its relay keeps such an event to itself. */
  holdsBack?: (event: NostrEvent) => boolean;
  /**
   * Only reported in the answer to an access request. Logins are handed out regardless.
   */
  callsFull?: boolean;
  /** How long a login for calls lasts. */
  loginSeconds?: number;
  /**
   * Rooms that are over do not count, and a known room can be enrolled again at the limit.
   */
  mostRooms?: number;
};

export type HomeNodeNeeds = {
  /** 32 bytes. All that the node signs or hands out comes from them. */
  readonly secret: Uint8Array;
  readonly origin: string;
  /** Where its TURN server listens, when that is not the usual port. */
  readonly turnPort?: number | undefined;
  /** By the node's own clock. */
  now(): Seconds;
  readonly mood: NodeMood;
  readonly journal?: Journal<NodeChange> | undefined;
  /** Its own relay. */
  publish(event: NostrEvent): void;
  /** Deletes events there. */
  lose(isLost: (event: { readonly id: string }) => boolean): void;
};

/**
 * Both the life of a code and the number of seconds that claim has to try.
 */
const CODE_SECONDS = 360;
const LOGIN_SECONDS = 300;
const TURN_PORT = 3478;
const TURN_TLS_PORT = 5349;
const MONTH_SECONDS = 30 * 24 * 60 * 60;
const RECEIPT = 27544;

/**
 * The same name gives the same 32 bytes after a restart. Changing a name changes every key, code
 * or login made with it.
 */
const derive = (secret: Uint8Array, name: string) => createHmac('sha256', secret).update(name).digest();

/** The link by which an owner pairs the node. It can be made without the node, which knows its codes by their times. */
export function pairingLink(secret: Uint8Array, origin: string, now: number): string {
  const expiresAt = now + CODE_SECONDS;
  // The code is bound to its last second: made at 1000, it is the one for 1360.
  const code = derive(secret, `code ${expiresAt}`).toString('base64url');
  const fields = JSON.stringify({ v: 1, node: origin, code, expiresAt });
  // The fields stand after the #, a part that browsers do not send to the server.
  return `${origin}/#quendle-node=${Buffer.from(fields).toString('base64url')}`;
}

/** What a node at home knows of its rooms, and answers to the signer of a request. */
export function createNodeRooms({ secret, origin, turnPort, now, mood, journal, publish, lose }: HomeNodeNeeds) {
  const { host, hostname } = new URL(origin);
  const serviceSk = derive(secret, 'service');
  const serviceKey = publicKeyOf(serviceSk);
  const rooms = new Map<string, NodeRoom>();
  const usedCodes = new Set<string>();
  /** By their tokens. */
  const offers = new Map<string, { readonly room: NodeRoom; readonly grantId: string }>();
  let owner: string | null = null;

  const give = (body: object): NodeAnswer => ({ status: 200, body });
  const refuse = (status: number, error: string): NodeAnswer => ({ status, body: { error } });

  // Only changes memory and checks no permissions, as it also runs for every journal entry at the
  // start. Refusals belong in the handlers, before change is called.
  function apply(change: NodeChange): void {
    if ('owner' in change) owner = change.owner;
    if ('enrolled' in change) {
      const { room, authority, ends = Number.POSITIVE_INFINITY } = change.enrolled;
      const fresh = { authority, ends, grants: new Map(), reset: null, closing: null, events: new Set<string>() };
      // A second enrolment must not replace the room, or its grants would be lost.
      if (!rooms.has(room)) rooms.set(room, fresh);
    }
    if ('access' in change) takeAccess(change.access);
    if ('closing' in change) {
      const { room, closure, deadline } = change.closing;
      const closed = rooms.get(room);
      if (closed) closed.closing = { closure, deadline };
    }
  }

  function takeAccess(event: NostrEvent): void {
    // Read without keepers, servers or time, unlike in groupEvent, which does those checks before
    // a change is made.
    const result = parseNodeAccessEvent(event);
    const room = result.ok && rooms.get(result.parsed.roomId);
    if (!room) return;
    const { parsed } = result;
    if (parsed.type === 'reset') room.reset = parsed;
    else if (parsed.createdAt > (room.grants.get(parsed.grantId)?.createdAt ?? -1)) {
      // Only a strictly newer version counts: with one from 100 held, another from 100 is ignored
      // and one from 101 replaces it. The -1 lets in a first grant even from time 0.
      room.grants.set(parsed.grantId, parsed);
    }
  }

  function change(next: NodeChange): void {
    // Written first: if this throws, memory stays as it was and the request fails.
    journal?.append(next);
    apply(next);
  }
  // Uses apply and not change, which would append each entry to the journal again. It has to come
  // after the state above is declared.
  for (const kept of journal?.read().values ?? []) apply(kept);

  // Both bounds are inclusive: a room that ends at 500 is over at 500.
  const isOver = ({ ends, closing }: NodeRoom) => ends <= now() || (closing !== null && closing.deadline <= now());

  // A reset from 100 ends grants made at 100 or before, and one from 101 holds. Ignoring
  // revocations skips both the status and the reset, but neither the expiry nor the end of the
  // room.
  const isLive = (room: NodeRoom, { status, expiration, createdAt }: NodeGrant) =>
    !isOver(room) &&
    expiration > now() &&
    ((status === 'active' && createdAt > (room.reset?.createdAt ?? -1)) || mood.ignoresRevocations === true);

  const grantOf = (room: NodeRoom, device: string) =>
    [...room.grants.values()].find((grant) => grant.device === device && isLive(room, grant));

  function claim({ code }: Fields, account: string): NodeAnswer {
    // A code does not say its time, so each possible one is tried. At 1000 these are 1001 to 1360,
    // so a code for 1360 works through 1359 and no longer at 1360.
    const times = Array.from({ length: CODE_SECONDS }, (_, index) => now() + 1 + index);
    const isCode = times.some((at) => derive(secret, `code ${at}`).toString('base64url') === code);
    if (!isCode || usedCodes.has(String(code))) return refuse(403, 'wrong-code');
    if (owner !== null && owner !== account) return refuse(409, 'has-owner');
    // Spent only after the owner check, so an account that is turned away does not use up the
    // code. The owner may pair again with a fresh one.
    usedCodes.add(String(code));
    change({ owner: account });
    return give({ paired: true });
  }

  function enrol({ room, authority, ends }: Fields, account: string): NodeAnswer {
    if (account !== owner) return refuse(403, 'not-owner');
    const known = rooms.get(String(room));
    if (known && known.authority !== authority) return refuse(409, 'other-authority');
    const open = [...rooms.values()].filter((each) => !isOver(each)).length;
    if (!known && open >= (mood.mostRooms ?? Number.POSITIVE_INFINITY)) return refuse(409, 'too-many-rooms');
    // A missing end is left out so that apply can put Infinity. Number(undefined) would be NaN and
    // spoil the times computed in credentials.
    const enrolled = {
      room: String(room),
      authority: String(authority),
      ...(ends !== undefined && { ends: Number(ends) }),
    };
    // Enrolling a known room again succeeds but changes nothing, not even its end.
    if (!known) change({ enrolled });
    return give({ enrolled: true });
  }

  function status(account: string): NodeAnswer {
    if (account !== owner) return refuse(403, 'not-owner');
    const open = [...rooms.values()].filter((room) => !isOver(room));
    // Counts live grants, so a device with access to two rooms counts twice.
    const devices = open.flatMap((room) => [...room.grants.values()].filter((grant) => isLive(room, grant))).length;
    const ready = { ready: true, paired: true, turnReady: true, relayReady: true };
    return give({ v: 1, version: '1.0.0', serviceKey, ...ready, rooms: open.length, devices, pending: 0 });
  }

  function groupEvent(event: Fields, authority: string): NodeAnswer {
    const result = parseNodeAccessEvent(event, { keepers: [authority], servers: [hostname], now: now() });
    if (!result.ok) return refuse(result.status, result.reason);
    const { parsed } = result;
    const room = rooms.get(parsed.roomId);
    // An unknown room and another authority's room get the same answer.
    if (room?.authority !== authority) return refuse(403, 'unknown-room');
    if (parsed.type === 'grant' && parsed.status === 'active') {
      // A device holds one live grant in a room. A new version under the same id passes, while
      // another id has to wait until the held grant is no longer live.
      const held = grantOf(room, parsed.device);
      if (held && held.grantId !== parsed.grantId) return refuse(409, 'device-already-granted');
    }
    change({ access: parsed.event });
    return give({ accepted: true });
  }

  function access({ room: id, grant: grantId }: Fields, device: string): NodeAnswer {
    const room = rooms.get(String(id));
    if (!room) return refuse(404, 'unknown-room');
    // Takes in grants that are no longer live, so a removed device can be told why. Without an id,
    // the one whose id came last is used.
    const own = [...room.grants.values()].filter((grant) => grant.device === device);
    const grant = grantId === undefined ? own.at(-1) : own.find((each) => each.grantId === grantId);
    // Has to come before the grant checks: closing also applies a reset, and members could
    // otherwise hear of that instead of the closure.
    if (room.closing) return give({ state: 'closed', proof: proofOf(room.closing.closure) });
    if (!grant) return refuse(403, 'no-grant');
    if (!isLive(room, grant)) {
      // A revocation is named before a reset. A grant that merely ran out has no event to show for
      // it and gets 403.
      if (grant.status === 'revoked') return give({ state: 'removed', event: grant.event });
      return room.reset ? give({ state: 'reset', event: room.reset.event }) : refuse(403, 'expired');
    }
    const token = randomBytes(32).toString('base64url');
    // Keeps the grant's id and not the grant, so credentials looks up its current version and a
    // later revocation also stops tokens already handed out.
    offers.set(token, { room, grantId: grant.grantId });
    // A grant with 10 days left gives an offer of 10 days, one with 90 days an offer of 30.
    const offer = { v: 1, endpoint: origin, token, expiresAt: Math.min(grant.expiration, now() + MONTH_SECONDS) };
    const callCapacity = { v: 1, full: mood.callsFull === true };
    return give({ state: 'active', event: grant.event, offer, callCapacity });
  }

  function credentials({ grant: token }: Fields, device: string): NodeAnswer {
    const { room, grantId } = offers.get(String(token)) ?? {};
    const grant = room?.grants.get(grantId ?? '');
    // The token alone is not enough: the caller must be the device that the grant names.
    if (!room || grant?.device !== device || !isLive(room, grant)) return refuse(403, 'no-grant');
    const accessExpiresAt = Math.min(grant.expiration, room.ends);
    const issuedAt = now();
    // A login never outlasts the access. At 1000, with a grant until 5000 and a room until 1200,
    // it ends at 1200 and not at 1300.
    const expiresAt = Math.min(issuedAt + (mood.loginSeconds ?? LOGIN_SECONDS), accessExpiresAt);
    // The time comes first because TURN servers with a shared secret read the expiry from there.
    // The rest is the same for each login of one grant and device.
    const username = `${expiresAt}:${derive(secret, `${grantId} ${device}`).toString('hex').slice(0, 24)}`;
    // The key is the hex text and not the bytes behind it. It has to stay equal to turnSecret
    // below, or the TURN server turns every login away.
    const credential = createHmac('sha1', derive(secret, 'turn').toString('hex')).update(username).digest('base64');
    const urls = [
      `turn:${host}:${turnPort ?? TURN_PORT}?transport=udp`,
      `turn:${host}:${turnPort ?? TURN_PORT}?transport=tcp`,
      `turns:${host}:${TURN_TLS_PORT}?transport=tcp`,
      `turns:turn.${host}:443?transport=tcp`,
    ];
    return give({ urls, username, credential, issuedAt, expiresAt, accessExpiresAt });
  }

  function close({ room: id, closure, deadline, reset, events }: Fields, authority: string): NodeAnswer {
    const room = rooms.get(String(id));
    if (room?.authority !== authority) return refuse(403, 'unknown-room');
    // Repeating the request publishes and changes nothing more. It only tells how far the closing
    // is.
    if (!room.closing) {
      // members who are there hear it before they are put out
      for (const event of events as NostrEvent[]) publish(event);
      change({ access: reset as NostrEvent });
      change({ closing: { room: String(id), closure: closure as NostrEvent, deadline: Number(deadline) } });
    }
    return progressOf(room);
  }

  function progressOf(room: NodeRoom): NodeAnswer {
    const { closure, deadline } = room.closing ?? {};
    const operation = closure && tagValue(closure, 'operation');
    if (!operation || deadline === undefined) return refuse(404, 'unknown-operation');
    // Before the deadline nothing is deleted, so members have time to fetch the closure. Nothing
    // runs by itself at the deadline either: the deletion waits for the next request about it.
    if (deadline > now()) return give({ operation, phase: 'publishing' });
    // The number of ids noted for the room, not a count of what the relay removed.
    const eventsDeleted = room.events.size;
    lose(({ id }) => room.events.has(id));
    const created_at = now();
    const done = { published: true, callsRevoked: true, relayPurged: true, eventsDeleted, completedAt: created_at };
    const tags = [
      ['operation', operation],
      ['expiration', String(created_at + MONTH_SECONDS)],
    ];
    const content = JSON.stringify({ v: 1, operation, ...done });
    // Can be checked against the serviceKey in info. Each request after the deadline signs a
    // receipt with its own time.
    const receipt = signEvent({ kind: RECEIPT, created_at, tags, content }, serviceSk);
    return give({ operation, phase: 'done', result: { receipt } });
  }

  // Asked by the owner, whereas close takes the room's authority.
  function operationStatus({ operation }: Fields, account: string): NodeAnswer {
    if (account !== owner) return refuse(403, 'not-owner');
    const room = [...rooms.values()].find(
      ({ closing }) => closing && tagValue(closing.closure, 'operation') === operation,
    );
    return room ? progressOf(room) : refuse(404, 'unknown-operation');
  }

  // The caller's key is taken as proven: handlers compare it with owner, authority or device, but
  // check no signature of the request.
  const answers: Readonly<Record<string, (body: Fields, caller: string) => NodeAnswer>> = {
    '/node/v1/claim': claim,
    '/node/v1/enrol': enrol,
    '/node/v1/status': (_body, account) => status(account),
    '/groups/v1/events': groupEvent,
    '/node/v1/access': access,
    '/v1/credentials': credentials,
    '/node/v1/close': close,
    '/node/v1/operation': operationStatus,
  };

  return {
    info: {
      v: 1,
      profile: 'quendle-node/1',
      origin,
      serviceKey,
      relay: `wss://${host}/events`,
      ...(turnPort !== undefined && { turnPorts: { udpTcp: turnPort, tls: TURN_TLS_PORT } }),
      calls: 'relay-only',
      files: 'off',
    },
    /** The secret with which its TURN server checks logins. */
    turnSecret: derive(secret, 'turn').toString('hex'),
    rooms: rooms as ReadonlyMap<string, NodeRoom>,
    mayEnter(room: NodeRoom, device: string) {
      return grantOf(room, device) !== undefined;
    },
    isOver,
    // A body that is no record and an unknown path both end in the same 404.
    answer: (path: string, body: unknown, caller: string): NodeAnswer =>
      (isRecord(body) && answers[path]?.(body, caller)) || refuse(404, 'unknown-request'),
  };
}

/**
 * The parts of a closure that an access answer carries, without its content.
 */
const proofOf = (closure: NostrEvent) => ({
  id: closure.id,
  sig: closure.sig,
  createdAt: closure.created_at,
  operation: tagValue(closure, 'operation'),
  expiration: Number(tagValue(closure, 'expiration')),
});
