import { TRACK_ROLES, type TrackRole } from '../../room/wire/roster-entry.ts';
import type { SlotMap } from '../signals/call-signal.ts';

/** The state of a connection from its statistics. */
export type SlotReading = {
  /** Milliseconds. */
  readonly at: number;
  readonly stats: Iterable<Readonly<Record<string, unknown>>>;
  readonly slots: SlotMap;
  /** The tracks that the far side announces, and those that this side sends. */
  readonly announced: ReadonlySet<TrackRole>;
  readonly sent: ReadonlySet<TrackRole>;
};

export type SlotSample = {
  readonly at: number;
  /** The announced tracks that do not arrive. */
  readonly dead: readonly TrackRole[];
  /** Some data arrive, even if only reports. */
  readonly progressed: boolean;
  /** No data pass in either direction. */
  readonly isSilent: boolean;
};

/** A new track takes this long to begin. */
const GRACE_MS = 6000;
const DEAD_MS = 6000;
/** The far side's reports come less often. */
const UNREPORTED_MS = 14_000;

type Life = 'idle' | 'ok' | 'dead';

/** Watches a number that grows as long as data pass. */
function createPulse(deadMs: number) {
  let since: number | null = null;
  let beatAt = 0;
  let seen: unknown;
  return (isExpected: boolean, value: unknown, now: number): { readonly life: Life; readonly grew: boolean } => {
    const grew = typeof value === 'number' && value > 0 && value !== seen;
    seen = value;
    if (grew) beatAt = now;
    if (!isExpected) since = null;
    else since ??= now;
    if (since === null || now < since + GRACE_MS) return { life: 'idle', grew };
    return { life: now - Math.max(beatAt, since + GRACE_MS) >= deadMs ? 'dead' : 'ok', grew };
  };
}

/** Returns a function that compares each reading with the last one. Each connection needs its own. */
export function createSlotHealth(): (reading: SlotReading) => SlotSample {
  const pulses = TRACK_ROLES.map((role) => ({
    role,
    arrives: createPulse(DEAD_MS),
    isReported: createPulse(UNREPORTED_MS),
  }));

  return ({ at, stats, slots, announced, sent }) => {
    const all = [...stats];
    const of = (type: string, name: string, value: unknown) =>
      all.find((each) => each.type === type && value !== undefined && each[name] === value);
    const looks = pulses.map(({ role, arrives, isReported }) => {
      const mid = [...slots].find(([, each]) => each === role)?.[0];
      const received = of('inbound-rtp', 'mid', mid);
      const report = of('remote-inbound-rtp', 'ssrc', of('outbound-rtp', 'mid', mid)?.ssrc);
      return {
        role,
        inbound: arrives(announced.has(role), received?.framesDecoded ?? received?.packetsReceived, at),
        outbound: isReported(sent.has(role) && report !== undefined, report?.timestamp, at).life,
      };
    });

    const dead = looks.filter(({ inbound }) => inbound.life === 'dead').map(({ role }) => role);
    const outbound = looks.map((look) => look.outbound);
    // the far side's reports take the same path as its media
    const isReached = outbound.includes('ok');
    return {
      at,
      dead,
      progressed: isReached || looks.some(({ inbound }) => inbound.grew),
      isSilent: !isReached && (outbound.includes('dead') || (announced.size > 0 && dead.length === announced.size)),
    };
  };
}
