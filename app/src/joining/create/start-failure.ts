import { isRelayTrouble } from '../../../../lib/nostr/relay-publisher.ts';

export const NETWORK_FAILED = 'Could not reach the network. Check your connection and try again.';

/** What the person reads when their room could not be started. */
export const roomStartFailureText = (error: unknown): string =>
  isRelayTrouble(error) ? NETWORK_FAILED : 'Something went wrong. Try again.';
