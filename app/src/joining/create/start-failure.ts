import { NodeRequestError } from '../../../../lib/home-node/request-error.ts';
import { isRelayTrouble } from '../../../../lib/nostr/relay-publisher.ts';

export const NETWORK_FAILED = 'Could not reach the network. Check your connection and try again.';

const NODE_FULL = 'Your node has no place for another room. End one of those that it has, then try again.';

/** What the person reads when their room could not be started. */
export function roomStartFailureText(error: unknown): string {
  if (error instanceof NodeRequestError) return error.code === 'too-many-rooms' ? NODE_FULL : error.message;
  return isRelayTrouble(error) ? NETWORK_FAILED : 'Something went wrong. Try again.';
}
