import type { RelayHealth } from '../../../../lib/nostr/relay-health.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';

const STATES: Readonly<Record<RelayHealth['state'], string>> = {
  connected: 'Connected',
  connecting: 'Connecting…',
  disconnected: 'Disconnected',
  closed: 'Closed',
  idle: 'Not in use here',
};

const READING = {
  confirmed: 'History read confirmed',
  refused: 'Read refused',
  'authentication-required': 'Read needs authentication',
} as const;

/** What the person reads about a relay. Without a record it is on their list, but nobody uses it yet. */
export function healthText(relay: RelayHealth | undefined, isConnectedElsewhere: boolean): string {
  if (!relay) return 'Not applied yet';
  const { state, authentication, lastPublishedAt, publishLatencyMs, lastError, readEvidence, unreturned } = relay;
  const isAuthenticating = authentication === 'allowed' && state === 'connecting';
  const parts = [
    isAuthenticating ? 'Authenticating…' : STATES[state],
    authentication === 'authenticated' && 'Account authenticated',
    lastPublishedAt !== undefined && `Last accepted write ${timeOf(lastPublishedAt)} (${publishLatencyMs} ms)`,
    lastError,
    readEvidence && READING[readEvidence],
    unreturned && unreturnedText(unreturned),
    isConnectedElsewhere && state !== 'connected' && 'Connected elsewhere in Quendle',
  ];
  return parts.filter((part) => part).join(' · ');
}

const unreturnedText = (kinds: readonly number[]): string =>
  kinds.includes(KINDS.CHAT)
    ? 'Does not keep chat: accepted a message, then did not return it'
    : 'Accepted an event, then did not return it';

const timeOf = (milliseconds: number): string =>
  new Date(milliseconds).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit', second: '2-digit' });
