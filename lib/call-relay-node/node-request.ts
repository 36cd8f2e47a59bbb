import { isRecord } from '../check.ts';
import { concatBytes, fromUtf8, randomBytes, toBase64, toBase64url, toHex, utf8 } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { inTime } from '../flow/until-aborted.ts';
import { signEvent } from '../nostr/event.ts';
import { parseJson } from '../parse-json.ts';
import { isNodeAddress, normaliseWirrelEndpoint } from './node-address.ts';
import { askOverRelays, type RelayRoadNeeds } from './over-relays.ts';
import { WirrelRequestError } from './request-error.ts';

export type NodeRequestNeeds = RelayRoadNeeds & { readonly load: typeof fetch };

const PATHS = ['/v1/grants', '/v1/grants/remove', '/v1/grants/devices', '/v1/grants/vouch', '/v1/credentials'] as const;
export type NodePath = (typeof PATHS)[number];

/** Asks a node, in the name of whoever owns the key. Rejects with a `WirrelRequestError`. */
export type AskNode = (
  endpoint: string,
  path: NodePath,
  body: object,
  secretKey: Uint8Array,
) => Promise<Readonly<Record<string, unknown>>>;

const HTTP_AUTHORISATION = 27_235;
const HTTPS_MS = 6000;
const LONGEST_ANSWER = 8192;

/** One for the window: relays are asked no more than once a second, whoever asks. */
export function wirrelRequests(needs: NodeRequestNeeds): AskNode {
  const overRelays = askOverRelays(needs);
  return async (endpoint, path, body, secretKey) => {
    const address = normaliseWirrelEndpoint(endpoint);
    return isNodeAddress(address)
      ? overRelays(address, { path, body }, secretKey)
      : askOverHttps(needs, address + path, JSON.stringify(body), secretKey);
  };
}

async function askOverHttps({ clock, load }: NodeRequestNeeds, url: string, body: string, secretKey: Uint8Array) {
  let status = 0;
  try {
    return await inTime(clock, HTTPS_MS, 'The node does not answer.', async (signal) => {
      const response = await load(url, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: authorisation(clock, url, body, secretKey) },
        body,
        signal,
        credentials: 'omit',
        redirect: 'error',
        referrerPolicy: 'no-referrer',
        cache: 'no-store',
      });
      status = response.status;
      const answer = response.ok && parseJson(await readShort(response));
      if (!isRecord(answer)) throw new Error('The node gives no sound answer.');
      status = 0;
      return answer;
    });
  } catch {
    throw new WirrelRequestError(status >= 400 && status < 600 ? status : 0);
  }
}

/** Stops at the first byte too many. */
async function readShort({ body }: Response): Promise<string> {
  const reader = body?.getReader();
  let bytes = new Uint8Array();
  for (let next = await reader?.read(); next && !next.done; next = await reader?.read()) {
    bytes = concatBytes(bytes, next.value);
    if (bytes.length > LONGEST_ANSWER) {
      await reader?.cancel();
      throw new Error('The node says too much.');
    }
  }
  return fromUtf8(bytes);
}

function authorisation(clock: Clock, url: string, body: string, secretKey: Uint8Array): string {
  const tags = [
    ['u', url],
    ['method', 'POST'],
    ['payload', toHex(sha256(body))],
    ['nonce', toBase64url(randomBytes(32))],
  ];
  const event = signEvent({ kind: HTTP_AUTHORISATION, created_at: nowSeconds(clock), tags, content: '' }, secretKey);
  return `Nostr ${toBase64(utf8(JSON.stringify(event)))}`;
}
