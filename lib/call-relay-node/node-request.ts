import { isRecord } from '../check.ts';
import { nowSeconds } from '../flow/clock.ts';
import { inTime } from '../flow/until-aborted.ts';
import { signEvent } from '../nostr/event.ts';
import { postAuthorisation, postSigned, readShortText } from '../nostr/signed-post.ts';
import { parseJson } from '../parse-json.ts';
import { isNodeAddress, normaliseWirrelEndpoint } from './node-address.ts';
import { askOverRelays, type RelayRoadNeeds } from './over-relays.ts';
import { WirrelRequestError } from './request-error.ts';

export type NodeRequestNeeds = RelayRoadNeeds & { readonly load: typeof fetch };

export type NodePath =
  | '/v1/pairings/claim'
  | '/v1/pairings/remove-self'
  | '/v1/grants'
  | '/v1/grants/remove'
  | '/v1/grants/devices'
  | '/v1/grants/vouch'
  | '/v1/credentials';

/** Sends a request to a node, signed with the caller's key. Rejects with a `WirrelRequestError`. */
export type AskNode = (
  endpoint: string,
  path: NodePath,
  body: object,
  secretKey: Uint8Array,
) => Promise<Readonly<Record<string, unknown>>>;

const HTTPS_MS = 6000;
const LONGEST_ANSWER = 8192;

/** The window needs one of these: it asks each relay at most once a second for all callers together. */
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
      const event = signEvent(postAuthorisation(url, body, nowSeconds(clock)), secretKey);
      const response = await postSigned(load, { url, body, event }, signal);
      status = response.status;
      const answer = response.ok && parseJson(await readShortText(response, LONGEST_ANSWER));
      if (!isRecord(answer)) throw new Error('The node gives no sound answer.');
      status = 0;
      return answer;
    });
  } catch {
    throw new WirrelRequestError(status >= 400 && status < 600 ? status : 0);
  }
}
