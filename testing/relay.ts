import type { IncomingMessage, RequestListener } from 'node:http';
import type { Event } from 'nostr-tools/core';
import { WebSocketServer } from 'ws';
import { Journal } from './event-journal.ts';
import { EventStore } from './event-store.ts';
import { startServer } from './local-server.ts';
import { type RelayAuth, RelayClient, type RelayClientNeeds } from './relay-client.ts';
import { FrameCount, PUBLIC_RELAY, type RelayLimits } from './relay-limits.ts';
import { type Certificate, certificate } from './tls.ts';

export type RelayOptions = {
  readonly port?: number;
  /** Messages for which a client has to sign in (NIP-42). */
  readonly auth?: RelayAuth;
  readonly door?: RelayClientNeeds['door'];
  /** Injects faults: a reason refuses the message, null swallows it, undefined lets it through. */
  readonly refuse?: RelayClientNeeds['refuse'];
  /** What it allows. A client that goes over that gets the answers of widespread relays, which often name no question. */
  readonly limits?: RelayLimits;
  /** Gives the address of a client: the frames of one address are counted together. */
  readonly addressOf?: (request: IncomingMessage) => string;
  /** Injects faults into what the relay says: decides whether, when and how often a frame is sent. */
  readonly answer?: (frame: readonly unknown[], send: () => void) => void;
  /** Where events are kept; without it they end with the relay. */
  readonly file?: string;
  readonly tls?: Certificate;
  /** Called with every frame that the relay gets. */
  readonly heard?: (frame: string) => void;
  /** Answers clients that ask without a socket; otherwise the relay says what it is. */
  readonly website?: RequestListener;
  /** Unix seconds. */
  readonly now?: () => number;
};

/** Room for an event of one megabyte in which every character is written as an escape. */
const LONGEST_MESSAGE = 4 * 1024 * 1024;

/** A relay on this computer: NIP-01, 09, 11, 40, 42, 45, 50 and 77. */
export async function startRelay(options: RelayOptions = {}) {
  const { port = 0, auth = false, door, refuse, file, tls = certificate(), now = () => Date.now() / 1000 } = options;
  const { answer = (_frame, send) => send(), limits } = options;
  const { addressOf = ({ socket }) => socket.remoteAddress ?? '' } = options;
  const clients = new Set<RelayClient>();
  const addresses = new Map<string, FrameCount>();
  let bytesSent = 0;
  const spread = (event: Event) => {
    for (const client of clients) client.deliver(event);
  };
  const local = await startServer(port, tls, options.website ?? information(auth));
  const store = new EventStore(now, file ? new Journal(file) : undefined);
  const sockets = new WebSocketServer({ noServer: true, maxPayload: LONGEST_MESSAGE });
  local.server.on('upgrade', (request, stream, head) => {
    sockets.handleUpgrade(request, stream, head, (socket) => {
      const sendNow = (frame: readonly unknown[]) => {
        const text = JSON.stringify(frame);
        bytesSent += Buffer.byteLength(text);
        socket.send(text);
      };
      const send = (...frame: unknown[]) => answer(frame, () => sendNow(frame));
      const address = addressOf(request);
      const frames = addresses.get(address) ?? new FrameCount(now());
      addresses.set(address, frames);
      const host = request.headers.host ?? '';
      const client = new RelayClient({ store, auth, door, refuse, limits, frames, now, send, spread, host });
      clients.add(client);
      socket.on('message', (data) => {
        options.heard?.(String(data));
        client.receive(String(data));
      });
      socket.on('close', () => clients.delete(client));
      socket.on('error', () => {}); // a broken or far too long message: the socket closes by itself
    });
  });
  return {
    url: `wss://${local.host}/`,
    /** What the relay holds, for tests that look behind it. */
    events: store.events as ReadonlyMap<string, Event>,
    /** Takes in what its owner has to say. */
    publish(event: Event) {
      store.add(event);
      spread(event);
    },
    /** It has lost everything of this kind, or whatever else. */
    lose(what: number | ((event: Event) => boolean)) {
      const isLost = typeof what === 'number' ? ({ kind }: Event) => kind === what : what;
      for (const [address, event] of store.events) if (isLost(event)) store.events.delete(address);
    },
    /** How many are open at this moment. */
    get connections() {
      return clients.size;
    },
    /** The bytes sent to all clients since the relay began. */
    get bytesSent() {
      return bytesSent;
    },
    async close() {
      for (const socket of sockets.clients) socket.terminate();
      await local.close();
      store.close();
    },
  };
}

/** For tests with real windows. Frames are not counted: all programs of a run come from one address. */
export const startPublicRelay = (options: RelayOptions = {}) =>
  startRelay({ limits: { ...PUBLIC_RELAY, framesAMinute: Number.POSITIVE_INFINITY }, ...options });

/** The relay's information document (NIP-11), for clients that ask without a socket. */
function information(auth: RelayAuth): RequestListener {
  const document = JSON.stringify({
    name: 'Local relay',
    supported_nips: [1, 9, 11, 40, 42, 45, 50, 77],
    limitation: { max_message_length: LONGEST_MESSAGE, auth_required: auth === true },
  });
  const headers = { 'Content-Type': 'application/nostr+json', 'Access-Control-Allow-Origin': '*' };
  return (_request, response) => response.writeHead(200, headers).end(document);
}
