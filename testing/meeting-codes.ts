import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Seconds } from '../lib/flow/clock.ts';
import { startServer } from './local-server.ts';
import { certificate } from './tls.ts';

/**
 * Keeps meeting codes on this computer. Such a service answers five requests over https, with JSON:
 *
 *     POST   /codes         { link, expires }          → { code, expires, deleteToken }
 *     POST   /codes         { expires }                → the same with an `uploadToken`, for a link that it can't read
 *     PUT    /codes/<code>  { uploadToken, envelope }  → 204
 *     GET    /codes/<code>                             → { link }, or { envelope, expires }
 *     DELETE /codes/<code>  { deleteToken }            → 204
 *
 * `expires` may come sooner than was asked for. 404 is the answer for a code that leads
 * nowhere, 403 for a wrong token. A code without words has 40 bits and leads into a room: whoever asks for 20 wrong ones within
 * a minute gets 429.
 */
export async function startMeetingCodes() {
  const codes = new Map<string, Kept>();
  /** When wrong codes were asked for, by address. */
  const wrong = new Map<string, readonly number[]>();
  /** False: it is down. */
  const health = { isUp: true };

  function resolve(code: string, address: string): Answer {
    const now = Date.now();
    const lately = (wrong.get(address) ?? []).filter((at) => now - at < MINUTE_MS);
    if (lately.length >= MOST_WRONG) return [429];
    const kept = codes.get(code);
    if (kept && kept.expires * 1000 > now && kept.link) return [200, { link: kept.link }];
    if (kept && kept.expires * 1000 > now && kept.envelope) {
      return [200, { envelope: kept.envelope, expires: kept.expires }];
    }
    wrong.set(address, [...lately, now]);
    return [404];
  }

  async function answer(request: IncomingMessage): Promise<Answer> {
    const { method = '', url = '', socket } = request;
    const code = /^\/codes\/(\w{8})$/.exec(url)?.[1];
    if (method === 'OPTIONS') return [204];
    if (method === 'GET' && code) return resolve(code, socket.remoteAddress ?? '');
    const body = JSON.parse(await textOf(request));
    if (method === 'POST' && url === '/codes') {
      const { link, expires } = body;
      const made = { expires, deleteToken: token(), uploadToken: token() };
      const name = newCode();
      codes.set(name, { ...made, link });
      return [200, { code: name, ...made }];
    }
    const kept = codes.get(code ?? '');
    if (!code || !kept) return [404];
    if (method === 'PUT' && body.uploadToken === kept.uploadToken) kept.envelope = body.envelope;
    else if (method === 'DELETE' && body.deleteToken === kept.deleteToken) codes.delete(code);
    else return [403];
    return [204];
  }

  const server = await startServer(0, certificate(), async (request, response) => {
    if (!health.isUp) return request.socket.destroy();
    const [status, body] = await answer(request);
    response.writeHead(status, ANY_PAGE).end(body && JSON.stringify(body));
  });
  return { url: `https://${server.host}`, codes: codes as ReadonlyMap<string, Kept>, health, close: server.close };
}

type Kept = {
  readonly link?: string;
  envelope?: object;
  readonly expires: Seconds;
  readonly deleteToken: string;
  readonly uploadToken: string;
};
type Answer = readonly [status: number, body?: object];

const MOST_WRONG = 20;
const MINUTE_MS = 60_000;
const ANY_PAGE = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*',
  'Access-Control-Allow-Methods': '*',
};

const SYMBOLS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';
const newCode = () => Array.from(randomBytes(8), (byte) => SYMBOLS[byte % SYMBOLS.length]).join('');
const token = () => randomBytes(16).toString('hex');

async function textOf(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part);
  return Buffer.concat(parts).toString();
}
