import { createHash } from 'node:crypto';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { verifyEvent } from 'nostr-tools/pure';
import { certificate } from './tls.ts';

const cors = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*, Authorization',
  'Access-Control-Allow-Methods': '*',
  'Access-Control-Expose-Headers': '*',
};
const signer = (header = '', action: string, hash: string) => {
  // who signed a live authorisation for this action on this hash
  const event = JSON.parse(Buffer.from(header.replace(/^Nostr /, ''), 'base64').toString() || 'null');
  const values = (name: string): string[] =>
    event.tags.filter((tag: string[]) => tag[0] === name).map((tag: string[]) => tag[1]);
  const now = Date.now() / 1000;
  if (event?.kind !== 24242 || event.created_at > now || !(Number(values('expiration')[0]) > now)) return;
  const here = !values('server').length || values('server').includes('127.0.0.1');
  return here && values('t')[0] === action && values('x').includes(hash) && verifyEvent(event)
    ? (event.pubkey as string)
    : undefined;
};
export async function startFiles({
  port = 0,
  refuse,
}: {
  port?: number;
  refuse?: (method: string, path: string) => number | undefined;
} = {}) {
  const blobs = new Map<string, { bytes: Buffer; type: string; owners: Set<string> }>();
  const answer: RequestListener = async (request, response) => {
    const { method = 'GET', url: path = '/', headers } = request;
    const reply = (status: number, body: string | Buffer = '', type = 'text/plain') =>
      response
        .writeHead(status, { ...cors, 'Content-Type': type, ...(status > 399 && { 'X-Reason': String(body) }) })
        .end(method === 'HEAD' ? '' : body);
    try {
      const fault = refuse?.(method, path);
      if (fault || method === 'OPTIONS') return reply(fault ?? 204);
      const bytes = Buffer.concat(await request.toArray()),
        put = method === 'PUT' && path === '/upload';
      const hash = put ? createHash('sha256').update(bytes).digest('hex') : path.slice(1, 65);
      const owner = put || method === 'DELETE' ? signer(headers.authorization, put ? 'upload' : 'delete', hash) : '';
      if (owner === undefined) return reply(401, 'No valid authorisation');
      if (put)
        blobs.set(hash, {
          bytes,
          type: headers['content-type'] ?? 'application/octet-stream',
          owners: new Set(blobs.get(hash)?.owners).add(owner),
        });
      const blob = blobs.get(hash);
      if (!blob) return reply(404, 'Blob not found');
      if (put)
        return reply(
          200,
          JSON.stringify({
            url: `${url}/${hash}`,
            sha256: hash,
            size: bytes.length,
            type: blob.type,
            uploaded: Math.floor(Date.now() / 1000),
          }),
          'application/json',
        );
      if (method !== 'DELETE') return reply(200, blob.bytes, blob.type);
      if (!blob.owners.delete(owner)) return reply(403, 'Not an owner');
      if (!blob.owners.size) blobs.delete(hash);
      return reply(204);
    } catch {
      return reply(400, 'Malformed request');
    }
  };
  const server = createServer(certificate(), answer);
  await new Promise<void>((resolve, reject) => void server.listen(port, '127.0.0.1', resolve).once('error', reject));
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url,
    blobs,
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}
