import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import {
  type Event,
  EventRepository,
  EventUtils,
  type Filter,
  type IncomingMessage,
  LogLevel,
} from '@nostr-relay/common';
import { NostrRelay } from '@nostr-relay/core';
import { Validator } from '@nostr-relay/validator';
import { WebSocketServer } from 'ws';
import { certificate } from './tls.ts';

const varint = (n: number, more = 0): string =>
  (n > 127 ? varint(n >> 7, 128) : '') + ((n & 127) | more).toString(16).padStart(2, '0');
const slot = ({ id, kind, pubkey, tags }: Event) => {
  // the address that a newer event replaces, else the event's id
  if (kind >= 30000 && kind < 40000) return `${kind}:${pubkey}:${tags.find(([name]) => name === 'd')?.[1] ?? ''}`;
  return kind === 0 || kind === 3 || (kind >= 10000 && kind < 20000) ? `${kind}:${pubkey}` : id;
};
class MemoryEvents extends EventRepository {
  readonly rows = new Map<string, Event>();
  readonly gone = new Set<string>();
  isSearchSupported = () => false;
  destroy = async () => this.rows.clear();
  upsert(event: Event) {
    const old = this.rows.get(slot(event));
    const older =
      old && (event.created_at < old.created_at || (event.created_at === old.created_at && event.id >= old.id));
    const isDuplicate = older || this.gone.has(event.id);
    if (!isDuplicate) this.rows.set(slot(event), event);
    return { isDuplicate };
  }
  find(filter: Filter) {
    const live = (event: Event) =>
      (EventUtils.extractExpirationTimestamp(event) ?? Number.POSITIVE_INFINITY) > Date.now() / 1000;
    const found = [...this.rows.values()].filter((event) => EventUtils.isMatchingFilter(event, filter) && live(event));
    return found.sort((a, b) => b.created_at - a.created_at || (a.id < b.id ? -1 : 1)).slice(0, filter.limit ?? 5000);
  }
  override async deleteByDeletionRequest(request: Event) {
    const names = (at: string, { id, created_at }: Event) =>
      request.tags.some(
        ([name, value]) =>
          (name === 'e' && value === id) || (name === 'a' && value === at && created_at <= request.created_at),
      );
    for (const [at, event] of this.rows)
      if (event.pubkey === request.pubkey && names(at, event)) this.rows.delete(at) && this.gone.add(event.id);
    this.upsert(request);
  }
}
// `auth`: NIP-42 first. `refuse` injects faults: a reason refuses the message, null swallows it, undefined lets it through.
type RelayOptions = { port?: number; auth?: boolean; refuse?: (message: IncomingMessage) => string | null | undefined };
export async function startRelay({ port = 0, auth = false, refuse }: RelayOptions = {}) {
  const events = new MemoryEvents();
  const options = {
    maxSubscriptionsPerClient: 1000,
    filterResultCacheTtl: 0,
    eventHandlingResultCacheTtl: 0,
    logLevel: LogLevel.ERROR,
  };
  const relay = new NostrRelay(events, { ...options, ...(auth && { hostname: '127.0.0.1' }) });
  const validator = new Validator({
    maxContentLength: 1 << 20,
    maxFilterKindsLength: 100,
    maxFilterGenericTagsLength: 1000,
  });
  relay.register({
    async handleMessage(client, message, next) {
      const stranger = auth && !client.pubkey && (message[0] === 'EVENT' || message[0] === 'REQ');
      const reason = stranger ? 'auth-required: sign in first' : refuse?.(message);
      if (reason === undefined) return next();
      if (reason !== null && message[0] === 'EVENT') client.sendMessage(['OK', message[1].id, false, reason] as never);
      if (reason !== null && message[0] === 'REQ') client.sendMessage(['CLOSED', message[1], reason] as never);
    },
  });
  const server = createServer(certificate());
  const sockets = new WebSocketServer({ server, maxPayload: 4 << 20 });
  sockets.on('connection', (socket) => {
    const send = (...frame: unknown[]) => socket.send(JSON.stringify(frame));
    relay.handleConnection(socket);
    socket.on('close', () => relay.handleDisconnect(socket));
    socket.on('message', async (data) => {
      try {
        const [type, id, ...rest] = JSON.parse(String(data));
        if (type === 'NEG-CLOSE') return;
        if (type === 'COUNT' || type === 'NEG-OPEN') {
          // NIP-77 lets any range be answered with its whole id list
          const filters = await validator.validateFilters(type === 'COUNT' ? rest : rest.slice(0, 1));
          const ids = [...new Set(filters.flatMap((filter) => events.find(filter)).map((event) => event.id))];
          return type === 'COUNT'
            ? send(type, id, { count: ids.length })
            : send('NEG-MSG', id, `61000002${varint(ids.length)}${ids.join('')}`);
        }
        await relay.handleMessage(socket, await validator.validateIncomingMessage([type, id, ...rest]));
        if (type === 'EVENT' && id.kind === 5 && events.rows.has(id.id)) await relay.broadcast(id);
      } catch (error) {
        send('NOTICE', String(error));
      }
    });
  });
  await new Promise<void>((resolve, reject) => void server.listen(port, '127.0.0.1', resolve).once('error', reject));
  const close = async () => {
    for (const socket of sockets.clients) socket.terminate();
    server.close();
    await relay.destroy();
  };
  return { url: `wss://127.0.0.1:${(server.address() as AddressInfo).port}/`, events: events.rows, close };
}
