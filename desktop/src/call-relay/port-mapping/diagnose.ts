/*
 * Asks a gateway for each planned port, waits, asks for all of them again, and reports what it
 * saw. The public address is read before and after each round, and each reply is checked against
 * the earlier ones for a restart, a changed address or port, and leases about to end. The first
 * failure stops the run and becomes the report’s reason, so the caller gets the observations made
 * until then instead of an error. All state belongs to a single run.
 */
import { type Clock, pause, type Seconds } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { NatPmpClient } from './client.ts';
import { NatPmpError } from './nat-pmp-error.ts';
import {
  type AddressReply,
  LONGEST_LEASE_SECONDS,
  type MappingGrant,
  type MappingRequest,
  type Protocol,
} from './packets.ts';

/**
 * Watches whether a gateway grants, and renews, the ports that a call relay would need. A reply is no more than the
 * gateway's word: it does not prove that other members can reach them.
 */

type Phase = 'initial' | 'after-initial-mappings' | 'before-renewal' | 'renewal' | 'after-renewal';
/**
 * The object itself is the key under which its grant is kept, so both rounds must go through the
 * same plan.
 */
type PlanItem = {
  readonly role: 'listener' | 'allocation';
  readonly protocol: Protocol;
  readonly internalPort: number;
};
type Attempt = {
  readonly phase: Phase;
  readonly role: PlanItem['role'];
  readonly requested: MappingRequest;
  readonly elapsedMs: number;
  /**
   * Starts as `unconfirmed` and stays so when no usable reply comes: the gateway may have made the
   * mapping all the same.
   */
  outcome: 'unconfirmed' | 'replied' | 'refused';
  resultCode?: number;
};
type AddressObservation = AddressReply & {
  readonly phase: Phase;
  readonly type: 'external-address';
  readonly elapsedMs: number;
};
/**
 * Keeps the request beside the grant, as the gateway may choose another port or lease. The times
 * in milliseconds count from the start of the run.
 */
type MappingObservation = {
  readonly phase: Phase;
  readonly type: 'mapping';
  readonly role: PlanItem['role'];
  readonly requested: MappingRequest;
  readonly returned: MappingGrant;
  readonly epochSeconds: Seconds;
  readonly elapsedMs: number;
  readonly conservativeExpiryMs: number;
};

const MESSAGE = 'Mapping observations are incomplete.';

/**
 * All of these share one message, so only the code tells what went wrong.
 */
class DiagnosticError extends Error {
  readonly code: string;

  constructor(code: string) {
    super(MESSAGE);
    this.code = code;
  }
}

export type MappingPorts = { readonly listenPort: number; readonly relayPorts: readonly number[] };
type DiagnosticNeeds = MappingPorts & {
  readonly client: NatPmpClient;
  readonly clock: Clock;
  readonly signal?: AbortSignal | undefined;
};

export type MappingReport = Awaited<ReturnType<typeof diagnoseMappings>>;

const RENEW_AFTER_MS = 45_000;
/**
 * Has to outlast the wait before the renewal. A mapping asked for at 0 s with 50 s of lease is
 * refused from 49 s on, which leaves about 4 s after the wait of 45 s.
 */
const SHORTEST_LEASE_SECONDS = 50;
/** A mapping with less time left may be gone before it is renewed. */
const NEARLY_OVER_MS = 1000;

/**
 * The order matters: the two listener mappings come first, and `checkPorts` compares them as a
 * pair.
 */
export const mappingPlan = ({ listenPort, relayPorts }: MappingPorts): readonly PlanItem[] => [
  { role: 'listener', protocol: 'udp', internalPort: listenPort },
  { role: 'listener', protocol: 'tcp', internalPort: listenPort },
  ...relayPorts.map((internalPort) => ({ role: 'allocation', protocol: 'udp', internalPort }) as const),
];

export async function diagnoseMappings({ client, clock, signal, ...ports }: DiagnosticNeeds) {
  const plan = mappingPlan(ports);
  const startedAt = clock.steadyMs();
  const elapsed = () => clock.steadyMs() - startedAt;
  const observations: (AddressObservation | MappingObservation)[] = [];
  const attempts: Attempt[] = [];
  /** The ports that the gateway has granted, by their place in the plan. */
  const active = new Map<PlanItem, MappingObservation>();
  let epoch: { readonly seconds: Seconds; readonly atMs: number } | undefined;
  let address: string | undefined;

  function stopIfAborted(): void {
    if (signal?.aborted) throw new NatPmpError('ERR_ABORTED');
  }

  /** A gateway that was restarted has forgotten its mappings: its count of seconds begins anew. */
  function checkEpoch(seconds: Seconds): void {
    const atMs = elapsed();
    if (epoch) {
      const passed = (atMs - epoch.atMs) / 1000;
      const counted = seconds - epoch.seconds;
      // Allows the two clocks to differ by an eighth, and by 2 s more. When 40 s have passed here,
      // the gateway may have counted 33 to 47 s; a restart shows as a negative count or one that
      // is too small.
      const isRight = counted >= 0 && counted >= 0.875 * passed - 2 && counted <= 1.125 * passed + 2;
      if (!isRight) throw new DiagnosticError('ERR_EPOCH_CHANGED');
    }
    // The next reply is compared with this one and not with the first, so a small steady drift
    // does not add up.
    epoch = { seconds, atMs };
  }

  function checkLeases(): void {
    const soon = elapsed() + NEARLY_OVER_MS;
    for (const { conservativeExpiryMs } of active.values()) {
      if (conservativeExpiryMs <= soon) throw new DiagnosticError('ERR_LEASE');
    }
  }

  async function observeAddress(phase: Phase): Promise<void> {
    stopIfAborted();
    const reply = await client.externalAddress(signal);
    // The signal may have been aborted while the reply was on its way; such a reply is not
    // recorded.
    stopIfAborted();
    checkEpoch(reply.epochSeconds);
    // Recorded before the comparison, so a changed address can still be seen in the report.
    observations.push({ phase, type: 'external-address', ...reply, elapsedMs: elapsed() });
    address ??= reply.externalAddress;
    if (address !== reply.externalAddress) throw new DiagnosticError('ERR_ADDRESS_CHANGED');
  }

  async function observeMapping(phase: Phase, item: PlanItem): Promise<void> {
    stopIfAborted();
    checkLeases();
    const { role, protocol, internalPort } = item;
    // Undefined in the first round, where 0 is suggested. The renewal suggests the port that was
    // granted, and must get the same one back.
    const before = active.get(item)?.returned.externalPort;
    const lifetimeSeconds = LONGEST_LEASE_SECONDS;
    const requested = { protocol, internalPort, suggestedExternalPort: before ?? 0, lifetimeSeconds };
    // Taken before the question leaves, so a slow reply makes the lease seem shorter, never
    // longer: sent at 200 ms with 60 s granted, it counts as over at 60,200 ms.
    const sentAt = elapsed();
    const attempt: Attempt = { phase, role, requested, elapsedMs: sentAt, outcome: 'unconfirmed' };
    // Added before the reply is there, so a request that got none still shows, and
    // `mappingsMayRemain` is true.
    attempts.push(attempt);
    const { returned, epochSeconds } = await client.mapping(requested, signal).catch((error: unknown) => {
      // Only an error with a result code counts as a refusal; a timeout, for one, leaves the
      // attempt unconfirmed.
      if (error instanceof NatPmpError && error.resultCode !== undefined) {
        attempt.outcome = 'refused';
        attempt.resultCode = error.resultCode;
      }
      throw error;
    });
    attempt.outcome = 'replied';
    stopIfAborted();
    checkEpoch(epochSeconds);
    const observation: MappingObservation = {
      phase,
      type: 'mapping',
      role,
      requested,
      returned,
      epochSeconds,
      elapsedMs: elapsed(),
      conservativeExpiryMs: sentAt + returned.lifetimeSeconds * 1000,
    };
    // Also recorded before the checks below, so a grant that fails them stays in the report,
    // though it does not become active.
    observations.push(observation);
    const isLease =
      returned.lifetimeSeconds >= SHORTEST_LEASE_SECONDS && returned.lifetimeSeconds <= LONGEST_LEASE_SECONDS;
    if (!isLease) throw new DiagnosticError('ERR_LEASE');
    if (before !== undefined && before !== returned.externalPort) throw new DiagnosticError('ERR_PORT_CHANGED');
    // A renewal replaces the older entry and its expiry but keeps its place in the map, so the
    // order stays that of the plan.
    active.set(item, observation);
    checkPorts([...active.values()]);
    checkLeases();
  }

  async function observeAll(phase: Phase, next: Phase): Promise<void> {
    // One after another, because the client rejects a second question while one is open.
    for (const item of plan) await observeMapping(phase, item);
    await observeAddress(next);
    checkLeases();
  }

  async function observe(): Promise<void> {
    await observeAddress('initial');
    // Set before the mappings are requested, so the time they take is part of the wait: if the
    // first round lasts 3 s, the pause is about 42 s.
    const renewAt = elapsed() + RENEW_AFTER_MS;
    await observeAll('initial', 'after-initial-mappings');
    stopIfAborted();
    await untilAborted(pause(clock, Math.max(0, renewAt - elapsed())), signal);
    // After a pause that overran, as when the computer slept, a lease may be nearly over; then no
    // renewal is tried.
    checkLeases();
    await observeAddress('before-renewal');
    await observeAll('renewal', 'after-renewal');
  }

  const failure = await observe().then(
    () => null,
    (error: unknown) => (signal?.aborted ? 'ERR_ABORTED' : codeOf(error)),
  );
  const grants = [...active.values()].map(({ returned }) => returned);
  // The claims that are plainly false are so in every report, even a successful one, because
  // nothing in a run tests them. The three positive fields appear only when the whole run went
  // through.
  return {
    schema: 1,
    status: failure === null ? 'observed' : failure === 'ERR_ABORTED' ? 'cancelled' : 'incomplete',
    ...(failure && { reason: failure }),
    routeQualified: false,
    ownershipEstablished: false,
    externalReachabilityTested: false,
    vpnConfinementTested: false,
    independentRenewalProven: false,
    ...(failure === null && {
      perTupleRenewalRepliesObserved: true,
      portTranslationRequired: grants.some(({ internalPort, externalPort }) => internalPort !== externalPort),
      publicAddressStable: true,
    }),
    observations,
    attempts,
    cleanup: {
      mode: 'stop-renewal-only',
      deletionSent: false,
      mappingsMayRemain: attempts.length > 0,
      requestedLifetimeSeconds: LONGEST_LEASE_SECONDS,
      expiryConfirmed: false,
    },
  } as const;
}

function checkPorts(granted: readonly MappingObservation[]): void {
  // Only UDP ports are compared. The TCP listener is meant to share its number with the UDP one
  // and would count as a collision.
  const ports = granted
    .filter(({ returned }) => returned.protocol === 'udp')
    .map(({ returned }) => returned.externalPort);
  if (new Set(ports).size !== ports.length) throw new DiagnosticError('ERR_PORT_COLLISION');
  const [first, second] = granted.filter(({ role }) => role === 'listener');
  // After the first grant there is no second listener yet, so the pair is compared only once both
  // are there.
  if (second && first?.returned.externalPort !== second.returned.externalPort) {
    throw new DiagnosticError('ERR_LISTENER_PAIR');
  }
}

const codeOf = (error: unknown): string =>
  error instanceof NatPmpError || error instanceof DiagnosticError ? error.code : 'ERR_NETWORK';

/** The report without any address or port. Only this is printed. */
export function summariseMappingDiagnostic(report: MappingReport) {
  const { status, reason, portTranslationRequired, observations, cleanup } = report;
  // The address observations are left out here, and the mappings are only counted, so neither gets
  // into the summary.
  const mappings = observations.filter(({ type }) => type === 'mapping');
  return {
    status,
    ...(reason && { reason }),
    mappingReplies: mappings.length,
    renewalReplies: mappings.filter(({ phase }) => phase === 'renewal').length,
    ...(portTranslationRequired !== undefined && { portTranslationRequired }),
    routeQualified: false,
    ownershipEstablished: false,
    externalReachabilityTested: false,
    vpnConfinementTested: false,
    cleanup,
  };
}
