/*
 * Plays a home node in memory and, on request, puts it behind a real relay on this computer.
 * `createHomeNode` joins the room rules with two ways in: `fetch` for signed HTTP requests and
 * `door` for relay sign-ins, both working on the same rooms. `startHomeNode` wires the two
 * together: the relay hands sign-ins and web requests to the node, and the node publishes its
 * events through the relay. The `mood` object is shared by the node, the relay and the caller, so
 * a change to it takes effect on the running node.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Event } from 'nostr-tools/core';
import type { Filter } from 'nostr-tools/filter';
import { toHex } from '../lib/crypto/bytes.ts';
import { sha256 } from '../lib/crypto/hash.ts';
import { readEvent, tagValue } from '../lib/nostr/event.ts';
import { verifyEventUncached } from '../lib/nostr/event-verifier.ts';
import { parseJson } from '../lib/parse-json.ts';
import { Journal } from './event-journal.ts';
import { createNodeRooms, type HomeNodeNeeds, type NodeChange, type NodeMood, pairingLink } from './home-node-rooms.ts';
import { startRelay } from './relay.ts';
import type { Door } from './relay-client.ts';
import type { Certificate } from './tls.ts';
import { freePort, hasTurnServer, startTurnServer } from './turn.ts';

/** Under this name programs find the node, and are led to this computer. */
export const NODE_NAME = 'node.example';
export const NODE_ORIGIN = `https://${NODE_NAME}`;

const HTTP_AUTHORISATION = 27235;
/**
 * Counts in both directions: a request made at 1000 passes from 940 to 1060, both included.
 */
const AUTHORISATION_SECONDS = 60;
const GIFT_WRAP = 1059;

/** Plays a node at home, without a network. `door` is for its relay. */
export function createHomeNode(needs: HomeNodeNeeds) {
  const { origin, now, mood, secret } = needs;
  const node = createNodeRooms(needs);
  // Nonces of requests that were let in. They are remembered for as long as this object lives.
  const nonces = new Set<string>();

  /** The key that signed the request, or null. */
  function callerOf(url: string, body: string, header: string | null): string | null {
    const event = readEvent(parseJson(Buffer.from(header?.replace(/^Nostr /, '') ?? '', 'base64').toString()));
    if (event?.kind !== HTTP_AUTHORISATION || !verifyEventUncached(event)) return null;
    const nonce = tagValue(event, 'nonce') ?? '';
    // Ties the signature to one address, one method and the exact body, so a signed header does
    // not fit another request. The hash is taken of the raw text, before it is parsed.
    const isForThis =
      tagValue(event, 'u') === url &&
      tagValue(event, 'method') === 'POST' &&
      tagValue(event, 'payload') === toHex(sha256(body));
    if (!isForThis || !nonce || nonces.has(nonce)) return null;
    if (Math.abs(event.created_at - now()) > AUTHORISATION_SECONDS) return null;
    // Comes after every check, so a request that was refused does not use up its nonce.
    nonces.add(nonce);
    return event.pubkey;
  }

  function deed(path: string, { method, body, headers }: RequestInit): Response {
    if (method !== 'POST') return path === '/node/v1/info' ? Response.json(node.info) : answerWith(404, 'not-found');
    const text = String(body);
    // The signature has to name the public origin, not the local address and port over which the
    // request really came.
    const caller = callerOf(origin + path, text, new Headers(headers).get('Authorization'));
    if (caller === null) return answerWith(401, 'not-signed');
    const { status, body: said } = node.answer(path, parseJson(text), caller);
    return Response.json(said, { status });
  }

  const isForOwn = (filter: Filter, reader: string) => {
    const readers = filter['#p'] ?? [];
    // A filter without kinds gives undefined here, which is why the result is compared with true.
    // Kinds [1059] with the reader as the only `#p` passes; a second name in `#p`, even beside the
    // reader's own, fails.
    return filter.kinds?.every((kind) => kind === GIFT_WRAP) === true && readers.length === 1 && readers[0] === reader;
  };

  return {
    /** Only this node has it. */
    turnSecret: node.turnSecret,
    rooms: node.rooms,
    link: () => pairingLink(secret, origin, now()),
    async fetch(url: string, init: RequestInit = {}): Promise<Response> {
      const path = url.slice(origin.length);
      // A mood gets the real deed as a function, so it can run it, delay it or answer without it.
      return mood.answer ? mood.answer(path, () => deed(path, init)) : deed(path, init);
    },
    // Gives a door, or a string that says why there is none. The checks inside a door run again
    // for each filter and event, so a grant or room that ends also ends what an open connection
    // may do.
    door(signIn: Event): Door | string {
      const { pubkey } = signIn;
      const room = node.rooms.get(tagValue(signIn, 'room') ?? '');
      const mode = tagValue(signIn, 'mode');
      if (!room || node.isOver(room)) return 'there is no such room';
      if (mode === 'ask') {
        return {
          reads: (filter) => !node.isOver(room) && isForOwn(filter, pubkey),
          refuses: ({ kind }) => (kind === GIFT_WRAP ? null : 'restricted: only to ask'),
        };
      }
      if (mode !== 'room' || !node.mayEnter(room, pubkey)) return 'this device has no grant';
      return {
        reads: () => node.mayEnter(room, pubkey),
        refuses(event) {
          if (!node.mayEnter(room, pubkey)) return 'restricted: this device has no grant';
          room.events.add(event.id);
          return null;
        },
      };
    },
  };
}

const answerWith = (status: number, error: string) => Response.json({ error }, { status });

export type StartedNodeOptions = {
  readonly port?: number;
  /** Where its TURN server listens, over which people in its rooms call each other. Without it there is none. */
  readonly turnPort?: number;
  /** Where it keeps what it knows; without it that ends with the node. */
  readonly folder?: string;
  readonly tls?: Certificate;
};

const ANY_PAGE = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*, Authorization',
  'Access-Control-Allow-Methods': '*',
};

/** The same on this computer's own network, for the real program. */
export async function startHomeNode({ port, turnPort, folder, tls }: StartedNodeOptions = {}) {
  const mood: NodeMood = {};
  const now = () => Math.floor(Date.now() / 1000);
  const secret = folder ? nodeSecret(folder) : randomBytes(32);
  if (turnPort !== undefined) await freePort(turnPort); // coturn would go on trying for a minute
  // The callbacks name `node`, which gets its value only further down. Nothing may wait between
  // the relay's start and that line, or an early client would meet a constant that is not set yet.
  const relay = await startRelay({
    auth: true,
    ...(port !== undefined && { port }),
    ...(tls && { tls }),
    ...(folder && { file: join(folder, 'events') }),
    door: (signIn) => node.door(signIn),
    answer(frame, send) {
      const event = frame[0] === 'EVENT' ? readEvent(frame[2]) : null;
      // Only events can be held back; other frames go out at once. A held event is not queued
      // here, it is simply not sent.
      if (!event || !mood.holdsBack?.(event)) send();
    },
    async website(request, response) {
      const parts: Buffer[] = [];
      for await (const part of request) parts.push(part);
      const { method = '', url = '', headers } = request;
      const sent = { method, headers: headers as Record<string, string>, body: Buffer.concat(parts).toString() };
      try {
        // A browser's preflight carries no signature, so it is answered here and reaches neither
        // the node nor its mood.
        const answer =
          method === 'OPTIONS' ? new Response(null, { status: 204 }) : await node.fetch(NODE_ORIGIN + url, sent);
        // The open headers come last, so they win over headers of the same name in the answer.
        response.writeHead(answer.status, { ...Object.fromEntries(answer.headers), ...ANY_PAGE });
        response.end(Buffer.from(await answer.arrayBuffer()));
      } catch {
        response.destroy(); // as when the node is off
      }
    },
  });
  const node = createHomeNode({
    secret,
    origin: NODE_ORIGIN,
    turnPort,
    now,
    mood,
    journal: folder ? new Journal<NodeChange>(join(folder, 'rooms')) : undefined,
    publish: (event) => relay.publish(event as Event),
    lose: relay.lose,
  });
  const nodePort = Number(new URL(relay.url).port);
  const carryCalls = () =>
    startTurnServer([
      `realm=${NODE_NAME}`,
      'listening-ip=127.0.0.1',
      'relay-ip=127.0.0.1',
      `listening-port=${turnPort}`,
      'use-auth-secret',
      `static-auth-secret=${node.turnSecret}`,
      'allow-loopback-peers',
    ]);
  let turn = turnPort !== undefined && hasTurnServer() ? await carryCalls() : null;
  return {
    ...node,
    mood,
    port: nodePort,
    /** Leads a program of the tests to the node. */
    flag: `--host-resolver-rules=MAP ${NODE_NAME}:443 127.0.0.1:${nodePort}, MAP ${NODE_NAME} 127.0.0.1, MAP ${NODE_NAME}. 127.0.0.1, MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost`,
    /** Every call loses its way for a moment. */
    async restartsCalls() {
      await turn?.close();
      // Listens on the same port as before, so the old server has to be closed first.
      turn = await carryCalls();
    },
    async close() {
      await Promise.all([relay.close(), turn?.close()]);
    },
  };
}

/** Kept in the folder, where also `node-link.ts` finds it. */
export function nodeSecret(folder: string): Uint8Array {
  const file = join(folder, 'secret');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // Written once and then only read, so a node started again on this folder has the same secret.
  if (!existsSync(file)) writeFileSync(file, randomBytes(32), { mode: 0o600 });
  return readFileSync(file);
}
