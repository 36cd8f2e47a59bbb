import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { readAuthorisation } from './blob-authorisation.ts';
import { BlobStore } from './blob-store.ts';
import { startServer } from './local-server.ts';
import { type Certificate, certificate } from './tls.ts';

export type FilesOptions = {
  readonly port?: number;
  /** Injects faults: the status of the answer, or undefined to let the request through. A promise keeps it waiting. */
  readonly refuse?: (method: string, path: string) => number | undefined | Promise<number | undefined>;
  /** The path that takes uploads. A client that comes to the usual one is sent there. */
  readonly uploadPath?: string;
  /** In bytes. A client that asks before an upload hears it, too. */
  readonly largestBlob?: number;
  /** It stores no other. */
  readonly onlyType?: string;
  /** Where blobs are kept; without it they end with the server. */
  readonly folder?: string;
  readonly tls?: Certificate;
  /** By which clients find it, and which authorisations have to name. */
  readonly name?: string;
  /** Unix seconds. */
  readonly now?: () => number;
};

/** Where a server without a name is found. */
const HERE = '127.0.0.1';

type Answer = { status: number; body?: string | Buffer; type?: string; size?: number; location?: string };

const LARGEST_BLOB = 256 * 1024 * 1024;
const TOO_LARGE: Answer = { status: 413, body: 'Too large' };
const WRONG_TYPE: Answer = { status: 415, body: 'Unsupported type' };
const ANY_PAGE = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*, Authorization',
  'Access-Control-Allow-Methods': '*',
  'Access-Control-Expose-Headers': '*',
};

/** A Blossom file server on this computer: upload and the question before it, get, delete by an owner (BUD-01, 02, 06, 11, 12). */
export async function startFiles(options: FilesOptions = {}) {
  const {
    port = 0,
    refuse,
    uploadPath = '/upload',
    largestBlob = LARGEST_BLOB,
    onlyType,
    folder,
    tls = certificate(),
    name,
    now = () => Date.now() / 1000,
  } = options;
  const store = new BlobStore(folder);

  const stores = (type: unknown) => onlyType === undefined || type === onlyType;

  const answer = async (request: IncomingMessage): Promise<Answer> => {
    const { method = '', url: path = '', headers } = request;
    const fault = await refuse?.(method, path);
    if (fault) return { status: fault, body: 'Refused' };
    if (method === 'OPTIONS') return { status: 204 };
    if (path === uploadPath && method === 'HEAD') {
      if (Number(headers['x-content-length']) > largestBlob) return TOO_LARGE;
      return stores(headers['x-content-type']) ? { status: 200 } : WRONG_TYPE;
    }
    if (path === uploadPath) return method === 'PUT' ? upload(request) : { status: 405, body: 'Only PUT uploads' };
    if (path === '/upload') return { status: 307, location: uploadPath };
    const hash = /^\/([0-9a-f]{64})(\.[a-z0-9]+)?$/.exec(path)?.[1] ?? '';
    const blob = store.blobs.get(hash);
    if (!blob) return { status: 404, body: 'Blob not found' };
    if (method === 'HEAD') return { status: 200, type: blob.type, size: blob.size };
    if (method === 'GET') return { status: 200, type: blob.type, body: await store.read(hash) };
    if (method !== 'DELETE') return { status: 405, body: 'Blobs are read or deleted' };
    const owner = readAuthorisation(headers.authorization, { verb: 'delete', hash, host: name ?? HERE, now: now() });
    if (!owner) return { status: 401, body: 'No valid authorisation' };
    return store.disown(hash, owner) ? { status: 204 } : { status: 403, body: 'Not an owner' };
  };

  const upload = async (request: IncomingMessage): Promise<Answer> => {
    const bytes = await readBody(request, largestBlob);
    if (!bytes) return TOO_LARGE;
    if (bytes.length === 0) return { status: 400, body: 'Nothing to store' };
    const { authorization, 'content-type': type = 'application/octet-stream' } = request.headers;
    if (!stores(type)) return WRONG_TYPE;
    const hash = createHash('sha256').update(bytes).digest('hex');
    const owner = readAuthorisation(authorization, { verb: 'upload', hash, host: name ?? HERE, now: now() });
    if (!owner) return { status: 401, body: 'No valid authorisation' };
    const { size, uploaded } = await store.add(hash, { bytes, type, owner, now: now() });
    const description = { url: `${url}/${hash}`, sha256: hash, size, type, uploaded };
    return { status: 200, body: JSON.stringify(description), type: 'application/json' };
  };

  const local = await startServer(port, tls, async (request, response) => {
    try {
      send(response, await answer(request));
    } catch (error) {
      send(response, { status: 500, body: String(error) });
    }
  });
  const url = `https://${name ?? local.host}`;
  return { url, host: local.host, blobs: store.blobs, close: local.close };
}

/** Null when it is too large: the rest is not kept. */
async function readBody(request: IncomingMessage, largest: number): Promise<Buffer | null> {
  if (Number(request.headers['content-length']) > largest) return null;
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of request) {
    size += part.length;
    if (size > largest) return null;
    parts.push(part);
  }
  return Buffer.concat(parts);
}

function send(response: ServerResponse, { status, body = '', type = 'text/plain', size, location }: Answer): void {
  const reason = status >= 400 && { 'X-Reason': String(body).replace(/[^ -~]/g, ' ') };
  const length = status !== 204 && { 'Content-Length': size ?? Buffer.byteLength(body) };
  const elsewhere = location && { Location: location };
  response.writeHead(status, { ...ANY_PAGE, 'Content-Type': type, ...length, ...reason, ...elsewhere }).end(body);
}
