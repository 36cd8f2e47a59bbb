/*
 * Turns unknown values into a reachability request or its result, or into null when one field
 * breaks the rules. `readCallSignal` accepts a `relayTest` field when either reader does, and both
 * readers share the checks of id and endpoint.
 */
import { isNodeAddress, normaliseWirrelEndpoint } from '../../call-relay-node/node-address.ts';
import { hasExactly, hasOnly, isRecord } from '../../check.ts';

/** Asks another device whether it can reach the sender's call relay. */
export type RelayTestRequest = { readonly id: string; readonly endpoint: string };

/** Where the test ended: at the other device itself, at the login, or on the way. */
const STAGES = ['declined', 'credentials', 'allocate', 'stun', 'inbound'] as const;
export type RelayTestStage = (typeof STAGES)[number];

export type RelayTestOutcome = {
  readonly ok: boolean;
  readonly stage?: RelayTestStage | undefined;
  /** The device is behind the same router, so the result proves nothing. */
  readonly sameNetwork?: true | undefined;
};
export type RelayTestResult = RelayTestRequest & RelayTestOutcome;

const LONGEST_ENDPOINT = 1024;

export function readRelayTestRequest(value: unknown): RelayTestRequest | null {
  if (!isRecord(value) || !hasExactly(value, ['id', 'endpoint'])) return null;
  const { id, endpoint } = value;
  return isTestId(id) && isTestEndpoint(endpoint) ? { id, endpoint } : null;
}

export function readRelayTestResult(value: unknown): RelayTestResult | null {
  if (!isRecord(value) || !hasOnly(value, ['id', 'endpoint', 'ok', 'stage', 'sameNetwork'])) return null;
  const { id, endpoint, ok, sameNetwork } = value;
  const stage = STAGES.find((each) => each === value.stage);
  if (!isTestId(id) || !isTestEndpoint(endpoint) || typeof ok !== 'boolean') return null;
  // A success carries no stage and a failure must name a known one, so `{ ok: true, stage: 'stun'
  // }` and `{ ok: false }` both give null. The raw value is compared because an unknown stage has
  // already become undefined.
  if (ok ? value.stage !== undefined : !stage) return null;
  if (sameNetwork === undefined) return { id, endpoint, ok, stage };
  // A success has no stage here, so it may carry the flag too.
  const mayKnow = stage !== 'declined' && stage !== 'credentials';
  return sameNetwork === true && mayKnow ? { id, endpoint, ok, stage, sameNetwork } : null;
}

const isTestId = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{16}$/.test(value);

function isTestEndpoint(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > LONGEST_ENDPOINT || !isNodeAddress(value)) return false;
  try {
    // Only the normalised spelling passes, so one endpoint cannot appear in two forms.
    return normaliseWirrelEndpoint(value) === value;
  } catch {
    return false;
  }
}
