/*
 * Turns a step of the pairing into one line of text for the screen. It keeps no state: whether the
 * line is really shown is up to the caller, which drops some of them.
 */
import type { NostrConnectStatus } from '../remote/remote-types.ts';
import { problemText } from './problem-text.ts';

/** What the screen says at a step of the pairing. Null changes nothing. */
export function nostrConnectStatusText({ type, phase, relay, method, message }: NostrConnectStatus): string | null {
  switch (type) {
    case 'uri-created':
      return 'NostrConnect URI ready. Scan or copy it into your signer.';
    case 'relay-connecting':
      return 'Connecting to NostrConnect relay...';
    case 'relay-connected':
      return `Connected to relay${relay ? ` ${relay}` : ''}. Waiting for signer approval...`;
    case 'signer-seen':
      return 'Signer seen. Verifying approval...';
    case 'request-sent':
      // The same step reads differently by method: connect confirms the pairing, while sign_event
      // gives "Sent sign_event request to signer...".
      return method === 'connect'
        ? 'Signer approved. Confirming connection...'
        : `Sent ${method ?? 'NIP-46'} request to signer...`;
    case 'response-received':
      return phase === 'pairing'
        ? 'Approval received. Preparing signer...'
        : `Signer responded${method ? ` to ${method}` : ''}.`;
    case 'auth-url':
      return 'Your signer needs approval in another window. Waiting...';
    case 'timeout':
      return 'Timed out waiting for signer.';
    case 'error':
      // A known code such as relay-connection-failed becomes a helpful sentence here, and an
      // unknown message comes back unchanged.
      return message ? problemText({ message }) : 'NostrConnect failed.';
    default:
      return null;
  }
}
