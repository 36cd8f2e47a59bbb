/*
 * Sums up the relays as one check result: idle and closed ones do not count, and a single
 * connected one is enough for ok.
 */
import type { RelayHealth } from '../../../lib/nostr/relay-health.ts';
import { type CheckResult, checkResult } from './check-result.ts';

/** Null while none of them is in use. */
export function checkRelays(relays: readonly Pick<RelayHealth, 'state'>[]): CheckResult | null {
  const used = relays.filter(({ state }) => state !== 'idle' && state !== 'closed');
  const count = used.filter(({ state }) => state === 'connected').length;
  // Has to come before the test for zero: an empty list also has a count of 0 and would be
  // reported as unreachable.
  if (used.length === 0) return null;
  if (count === 0) {
    const next = 'Check that this device is online. If it is, look at your relays in Settings.';
    return checkResult('relays', 'problem', 'RELAYS_UNREACHABLE', 'None of your relays answers.', next);
  }
  const happened = count === used.length ? `All ${count} answer` : `${count} of ${used.length} answer`;
  return checkResult('relays', 'ok', 'RELAYS_READY', count === 1 && used.length === 1 ? 'Answers' : happened, '');
}
