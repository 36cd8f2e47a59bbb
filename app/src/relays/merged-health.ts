/*
 * Condenses the reports of several connections to one relay into a single one. The report with the
 * latest write is the base, and the fields that need a view of all reports are laid over it. With
 * no reports the state is `idle`.
 */
import type { RelayHealth } from '../../../lib/nostr/relay-health.ts';
import { WITHDRAWN } from '../../../lib/nostr/relay-identities.ts';
import { worstEvidence } from '../../../lib/nostr/relay-texts.ts';
import type { RelayDescription } from '../../../lib/nostr/transport.ts';

/** Rising: `connected` says more than any other state. */
const STATES = ['idle', 'disconnected', 'connecting', 'connected'] as const;

/** Falling: what the relay itself says matters most. */
const ERROR_CLASSES = [/refused|rejected|authentication/i, /timed out|connection failed/i, /(?:)/];

/** How a relay stands, from what each connection to it reports. */
export function mergeHealth(
  relay: RelayDescription,
  reports: readonly RelayHealth[],
  isWithdrawn: boolean,
): RelayHealth {
  // A report without a write counts as 0, and among equals the earlier one stays first. Without
  // reports this is undefined, and spreading it adds nothing.
  const latest = reports.toSorted((a, b) => (b.lastPublishedAt ?? 0) - (a.lastPublishedAt ?? 0))[0];
  const readEvidence = worstEvidence(reports.map((report) => report.readEvidence));
  const unreturned = [...new Set(reports.flatMap((report) => report.unreturned ?? []))];
  const allowed = reports.flatMap((report) => report.authentication ?? []);
  // A withdrawn permission outweighs whatever the connections report; otherwise one
  // `authenticated` is enough, and failing that the first value found counts.
  const authentication = isWithdrawn ? 'withdrawn' : (allowed.find((each) => each === 'authenticated') ?? allowed[0]);
  return {
    ...latest,
    ...relay,
    state: STATES.findLast((state) => reports.some((report) => report.state === state)) ?? 'idle',
    lastError: worstError(reports) ?? (isWithdrawn ? WITHDRAWN : undefined),
    unreturned: unreturned.length > 0 ? unreturned : undefined,
    ...(readEvidence && { readEvidence }),
    ...(authentication && { authentication }),
  };
}

function worstError(reports: readonly RelayHealth[]): string | undefined {
  const errors = reports.flatMap(({ lastError }) => lastError ?? []);
  // The class decides before the order of the reports: `Write REFUSED: full` in the third wins
  // over `Connection failed` in the first. The last pattern fits any text, so an unknown error
  // still shows when nothing graver is there.
  return ERROR_CLASSES.map((kind) => errors.find((error) => kind.test(error))).find((error) => error !== undefined);
}
