import type { RelayApproval } from './approval-answer.ts';
import { ApprovalFailure, type ApprovalFailureCode } from './approval-wait.ts';

/** Asked on more relays, the request would only be longer. */
const MOST_RELAYS = 3;

/** The relays over which an approval may come: distinct ones, in the form first met. */
export function approvalRelays(relays: readonly string[]): readonly string[] {
  const found = new Map<string, string>();
  for (const relay of relays.map((text) => text.trim()).filter(Boolean)) {
    const same = relay.toLowerCase().replace(/\/$/, '');
    if (!found.has(same)) found.set(same, relay);
  }
  return [...found.values()].slice(0, MOST_RELAYS);
}

/** Which failure says most about the request, when every relay has its own. */
const TELLING: readonly ApprovalFailureCode[] = ['expired', 'timeout', 'relay-refused', 'relay-closed', 'relay-error'];

/** The first approval wins, and a refusal ends everything that still waits. */
export async function waitForAuthResponseOnRelays(
  relays: readonly string[],
  signal: AbortSignal,
  waitOn: (relayUrl: string, signal: AbortSignal) => Promise<RelayApproval>,
): Promise<RelayApproval> {
  const decided = new AbortController();
  const either = AbortSignal.any([signal, decided.signal]);
  const failures: unknown[] = [];
  let outcome: RelayApproval | ApprovalFailure | null = null;
  await Promise.all(
    relays.map(async (relay) => {
      try {
        const approval = await waitOn(relay, either);
        outcome ??= approval;
      } catch (error) {
        if (codeOf(error) === 'denied') outcome ??= error as ApprovalFailure;
        else failures.push(error);
      }
      if (outcome) decided.abort();
    }),
  );

  const settled = outcome as RelayApproval | ApprovalFailure | null;
  if (settled && !(settled instanceof Error)) return settled;
  if (signal.aborted) throw new ApprovalFailure('aborted');
  throw settled ?? mostTelling(failures);
}

const codeOf = (error: unknown) => (error instanceof ApprovalFailure ? error.code : null);

function mostTelling(failures: readonly unknown[]): unknown {
  for (const code of TELLING) {
    const found = failures.find((failure) => codeOf(failure) === code);
    if (found) return found;
  }
  return failures[0] ?? new ApprovalFailure('aborted');
}
