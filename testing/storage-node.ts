/*
 * Plays a blob server in memory that checks grants and signed authorisations before it gives,
 * takes or deletes anything. A request enters through fetch, where fault may answer first;
 * otherwise answer handles it and keeps blobs by hash and grants by device. Grant events have to
 * be posted before a device's requests can pass. startStorageNode puts the same node behind a
 * local HTTPS server and translates requests and responses between the two.
 */
import { toHex } from '../lib/crypto/bytes.ts';
import { sha256 } from '../lib/crypto/hash.ts';
import type { Seconds } from '../lib/flow/clock.ts';
import { parseNodeAccessEvent } from '../lib/node-grants/access-event.ts';
import { createGrantLedger, type NodeGrantLedger } from '../lib/node-grants/grant-ledger.ts';
import { readAuthorisation } from './blob-authorisation.ts';
import { startServer } from './local-server.ts';
import { certificate } from './tls.ts';

export type StorageNodeOptions = {
  /** With a path, when the node has one. */
  readonly base: string;
  /** The key whose grants count. */
  readonly authority: string;
  readonly roomId: string;
  /** By the node's own clock. */
  readonly now: () => Seconds;
  /** Answers in the node's place. It may throw, as when the node is off, or keep the request waiting. */
  readonly fault?: (method: string, path: string, init: RequestInit) => Response | Promise<Response> | undefined;
};

/** One of a group's computers, without a network: gives and takes blobs for devices that hold a grant. */
export function createStorageNode({ base, authority, roomId, now, fault }: StorageNodeOptions) {
  const host = new URL(base).hostname;
  const blobs = new Map<string, Blob>();
  const ledgers = new Map<string, NodeGrantLedger>();
  const requests: string[] = [];

  // The Date header carries the node's own clock, so a device can see how far its time differs.
  const refuse = (status: number, reason: string) =>
    new Response(null, { status, headers: { 'X-Reason': reason, Date: new Date(now() * 1000).toUTCString() } });

  function takeGrant(text: string): Response {
    const event: unknown = JSON.parse(text);
    const result = parseNodeAccessEvent(event, { keepers: [authority], servers: [host], now: now() });
    if (!result.ok) return refuse(result.status, result.reason);
    const device = result.parsed.type === 'grant' ? result.parsed.device : '';
    // A device's ledger is made with its first event. The ledger then decides: 201 if it takes the
    // event, 409 if it does not.
    const ledger = ledgers.get(device) ?? createGrantLedger({ authority, roomId, device });
    ledgers.set(device, ledger);
    return new Response(null, { status: ledger.offer(event) ? 201 : 409 });
  }

  async function answer(method: string, path: string, init: RequestInit): Promise<Response> {
    if (path === '/groups/v1/events') return takeGrant(String(init.body));
    const headers = new Headers(init.headers);
    // Any method but PUT and DELETE counts as get, so HEAD needs the same scope as GET.
    const verb = method === 'PUT' ? 'upload' : method === 'DELETE' ? 'delete' : 'get';
    // An upload names its hash in a header, since its path does not hold it. The authorisation is
    // checked against this claim first, and the body against it further down.
    const hash = verb === 'upload' ? (headers.get('X-SHA-256') ?? '') : path.slice(1);
    const authorisation = headers.get('Authorization') ?? undefined;
    if (!authorisation) return refuse(401, 'missing');
    const action = { verb, hash, host } as const;
    const device = readAuthorisation(authorisation, { ...action, now: now() });
    if (!device) return refuse(401, 'expired');
    const grants = ledgers.get(device)?.grantsFor(host, now()) ?? [];
    if (!grants.some(({ scopes }) => scopes.includes(verb))) return refuse(403, 'not-granted');

    if (verb === 'upload') {
      const blob = init.body as Blob;
      const bytes = new Uint8Array(await blob.arrayBuffer());
      if (toHex(sha256(bytes)) !== hash) return refuse(400, 'hash');
      blobs.set(hash, blob);
      return Response.json({ url: `${base}/${hash}`, sha256: hash, size: blob.size }, { status: 201 });
    }
    const blob = blobs.get(hash);
    if (!blob) return refuse(404, 'absent');
    if (verb === 'delete') blobs.delete(hash);
    // The last place of a range is inclusive and that of slice is not: bytes=0-99 becomes slice(0,
    // 100), which is 100 bytes.
    const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(new Headers(headers).get('Range') ?? '') ?? [];
    if (first && last) return new Response(blob.slice(Number(first), Number(last) + 1), { status: 206 });
    return new Response(verb === 'get' && method === 'GET' ? blob : null);
  }

  return {
    base,
    blobs,
    /** The requests that it got and their answers, such as "PUT /upload 201". */
    requests,
    async fetch(url: string, init: RequestInit = {}): Promise<Response> {
      init.signal?.throwIfAborted();
      const { method = 'GET' } = init;
      const path = url.slice(base.length);
      // When fault gives undefined, the node answers itself. When it throws, the request never
      // gets into the list below.
      const response = (await fault?.(method, path, init)) ?? (await answer(method, path, init));
      requests.push(`${method} ${path} ${response.status}`);
      return response;
    },
  };
}

/**
 * Authorization is named because the wildcard for allowed headers does not cover it.
 */
const ANY_PAGE = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*, Authorization',
  'Access-Control-Allow-Methods': '*',
  'Access-Control-Expose-Headers': '*',
};

/** The same on this computer's own network, for the real program. */
export async function startStorageNode(options: Pick<StorageNodeOptions, 'authority' | 'roomId' | 'fault'>) {
  const { host, close } = await startServer(0, certificate(), async (request, response) => {
    const { method = '', url = '', headers } = request;
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    const body = Buffer.concat(parts);
    const isText = headers['content-type'] === 'application/json';
    // takeGrant turns the body into a string, which would spoil a Blob, while an upload needs the
    // Blob's bytes. The content type decides between the two.
    const sent = { method, headers: headers as Record<string, string>, body: isText ? String(body) : new Blob([body]) };
    // Preflights are answered here, so they meet no fault and do not show up among the node's
    // requests.
    const answer = method === 'OPTIONS' ? new Response(null, { status: 204 }) : await node.fetch(node.base + url, sent);
    response.writeHead(answer.status, { ...Object.fromEntries(answer.headers), ...ANY_PAGE });
    response.end(Buffer.from(await answer.arrayBuffer()));
  });
  // The base needs the port, which is known only once the server listens, so the node is made
  // after the handler that uses it.
  const node = createStorageNode({ ...options, base: `https://${host}`, now: () => Math.floor(Date.now() / 1000) });
  return { ...node, close };
}
