import { isRecord, isWholeNumber } from '../../check.ts';
import { fromUtf8 } from '../../crypto/bytes.ts';
import { readCappedBlob } from '../../files/capped-blob.ts';
import type { Clock } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';

export type AdmissionNeeds = {
  readonly fetch: typeof fetch;
  readonly clock: Clock;
  readonly signal?: AbortSignal | undefined;
};

/** What a relay says that it takes at most, in bytes. */
export type RelayLimits = Partial<Record<(typeof LIMITS)[number], number>>;

/** A relay could never carry the board's larger events, and members would not be told why these are missing. */
export class RelaySizeAdmissionError extends Error {
  override readonly name = 'RelaySizeAdmissionError';
  readonly relays: readonly string[];

  constructor(relays: readonly string[]) {
    super('This relay only takes small messages, so it can’t carry this board.');
    this.relays = relays;
  }
}

const LIMITS = ['max_message_length', 'max_content_length'] as const;
const NEEDED_BYTES = 65_536;
const MOST_BYTES = 65_536;
const TIMEOUT_MS = 5_000;
const MOST_RELAYS = 8;

/** Throws `RelaySizeAdmissionError` when one of them says that it takes small messages only. Relays that say nothing pass. */
export async function checkRelayAdmission(relays: readonly string[], needs: AdmissionNeeds): Promise<void> {
  const isSet = relays.length >= 1 && relays.length <= MOST_RELAYS && new Set(relays).size === relays.length;
  if (!isSet || !relays.every((relay) => canonicalEndpoint(relay, 'relay') === relay)) {
    throw new Error('Invalid admission relay set');
  }
  const limits = await Promise.all(relays.map((relay) => readRelayLimits(relay, needs)));
  const refused = relays.filter((_relay, at) => Object.values(limits[at] ?? {}).some((bytes) => bytes < NEEDED_BYTES));
  if (refused.length > 0) throw new RelaySizeAdmissionError(refused);
}

/** Null when it does not say so. */
async function readRelayLimits(relay: string, { fetch, clock, signal }: AdmissionNeeds): Promise<RelayLimits | null> {
  const address = relay.replace(/^ws/, 'http');
  const read = async (ending: AbortSignal) => {
    const response = await fetch(address, {
      headers: { accept: 'application/nostr+json' },
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      redirect: 'error',
      cache: 'no-store',
      signal: ending,
    });
    if (!response.ok) return null;
    const body = await readCappedBlob(response, MOST_BYTES);
    return readLimits(JSON.parse(fromUtf8(new Uint8Array(await body.arrayBuffer()))));
  };
  try {
    return await inTime(clock, TIMEOUT_MS, 'Relay admission timed out', read, signal);
  } catch {
    signal?.throwIfAborted();
    return null;
  }
}

function readLimits(said: unknown): RelayLimits | null {
  const limitation = isRecord(said) ? said.limitation : null;
  if (!isRecord(limitation)) return null;
  const found = LIMITS.map((name) => [name, limitation[name]] as const);
  return Object.fromEntries(found.filter(([, bytes]) => isWholeNumber(bytes) && bytes >= 0));
}
