import { fromUtf8 } from '../../crypto/bytes.ts';
import { readCappedBlob } from '../../files/capped-blob.ts';

/** A server that hands out logins learns no more of the person than their address. */
export const ANONYMOUS_REQUEST: RequestInit = {
  mode: 'cors',
  credentials: 'omit',
  redirect: 'error',
  referrerPolicy: 'no-referrer',
  cache: 'no-store',
};

const JSON_TYPE = /^application\/json\s*(;|$)/i;

/** Reads a server's answer with a login. Throws for anything but a short JSON text. */
export async function readLoginAnswer(response: Response, mostBytes: number): Promise<unknown> {
  const isJson = JSON_TYPE.test(response.headers.get('Content-Type') ?? '');
  if (!response.ok || response.redirected || !isJson) throw new Error('The server gave no login.');
  const body = await readCappedBlob(response, mostBytes);
  return JSON.parse(fromUtf8(new Uint8Array(await body.arrayBuffer())));
}
