import { deviceRelayKey } from '../call-relay-node/node-keys.ts';
import { isRecord } from '../check.ts';
import { nowSeconds } from '../flow/clock.ts';
import { credentialExpiry } from '../room/credentials/device-credential.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import { sealRosterEntry } from '../room/wire/roster-event.ts';
import type { RosterProfile } from '../room/wire/roster-profile.ts';
import { type AgentSelf, agentEntry } from './agent-self.ts';
import type { SessionContext, SessionVoice } from './session-context.ts';

export type PublisherNeeds = {
  readonly voice: SessionVoice;
  /** Distinguishes this window from another one with the same device key. */
  readonly sid: string;
  readonly name: string | null;
  /** When the person chose it, in milliseconds. Without it: now. */
  readonly nameAt: number | undefined;
  readonly agent: AgentSelf | undefined;
  /** Called regularly, so that the credential can be renewed in time. */
  onHeartbeat(): void;
};

/** Tells the room regularly that this device is present, with the facts that other devices need. */
export type PresencePublisher = {
  /** The entry that the device would send now. */
  entry(): OwnEntry;
  /** The part of the person's public profile that the device shares. */
  profile(): RosterProfile | null;
  /** Sends the entry now, and repeats it regularly. Call it again after this device had to be silent. */
  start(): void;
  /** Sends a change. Does nothing before `start`. */
  update(change?: OwnChange): void;
  /** Sends a change that no member may miss: resolves once a relay has it, and rejects when none accepts it. */
  announce(change: Pick<OwnChange, 'liveRecording'>): Promise<void>;
  /** A new device does not know this one yet. */
  greet(): void;
  /** Other devices treat this one as gone until it sends another entry. Settles like `farewell`, but sooner. */
  stepOut(): Promise<void>;
  /** The last entry, which is sent before this returns. Settles when a relay has it, or after a time limit. */
  farewell(): Promise<void>;
};

export type OwnEntry = Omit<RosterEntry, 'credential'>;

export type OwnChange = Partial<
  Pick<RosterEntry, 'name' | 'nameAt' | 'profile' | 'tracks' | 'claims' | 'call' | 'assist' | 'liveRecording'>
>;

const NOT_HEARD = 'The room cannot hear this device just now.';
const HEARTBEAT_MS = 20_000;
/** Every device greets a new one, so they wait different times. */
const GREETING_MS = 500;
/** A profile is large, so it is repeated rarely. A new device gets it with the greeting. */
const PROFILE_EVERY_SECONDS = 120;
const FAREWELL_MS = 3000;
const STEP_OUT_MS = 500;
/**
 * When the clock was set back, a device continues from its last date. Other devices accept entries up to 60 s ahead of their
 * own clocks.
 */
const MOST_AHEAD_SECONDS = 50;
/** For this long, other devices may have a newer entry, and ignore those with an earlier date. */
const LONGEST_UNHEARD_SECONDS = 100;

export function createPresencePublisher(context: SessionContext, needs: PublisherNeeds): PresencePublisher {
  const { clock, random, device } = context;
  const { timers } = context.host;
  const { voice, sid, agent } = needs;
  const { participant, deviceSk, expiresAt } = voice;
  const now = clock.nowMs();
  let said: Pick<RosterEntry, 'name' | 'nameAt' | 'tracks' | 'claims' | 'call' | 'assist' | 'liveRecording'> = {
    ...(needs.name !== null && { name: needs.name, nameAt: Math.min(needs.nameAt ?? now, now) }),
    tracks: [],
    claims: new Map(),
  };
  const wirrelKey = deviceRelayKey(deviceSk);
  let shared: Pick<RosterEntry, 'profile' | 'profileAt'> = {};
  let sharedAt = Number.NEGATIVE_INFINITY;
  let saidAt = Number.NEGATIVE_INFINITY;
  /** Measured with the steady clock. */
  let unheardUntil = Number.NEGATIVE_INFINITY;
  let stopHeartbeat: (() => void) | null = null;
  let stopGreeting: (() => void) | null = null;

  const entry = (): OwnEntry => ({
    participant,
    device,
    sid,
    callProfile: 2,
    recordingProfile: 4,
    wirrelKey,
    nameSaid: true,
    updatedAt: nowSeconds(clock),
    ...(agent && agentEntry(agent, participant, nowSeconds(clock))),
    ...said,
  });

  async function say(more: Pick<RosterEntry, 'reply' | 'left'>, withProfile: boolean): Promise<unknown> {
    const now = nowSeconds(clock);
    const credential = voice.credential();
    // other devices would refuse the entry
    if (!credential || credentialExpiry(credential) <= now || !context.live()) throw new Error(NOT_HEARD);
    if (withProfile) sharedAt = now;
    // relays may change the order of two entries, and the later one must also win within one second
    const next = saidAt + 1;
    const isFarAhead = next > now + MOST_AHEAD_SECONDS;
    if (isFarAhead) unheardUntil = clock.steadyMs() + Math.min(next - now, LONGEST_UNHEARD_SECONDS) * 1000;
    saidAt = isFarAhead ? now : Math.max(now, next);
    const { proof } = voice;
    const whole = { ...entry(), updatedAt: saidAt, credential, proof, ...more, ...(withProfile && shared) };
    return voice.publish(sealRosterEntry(whole, { epoch: voice.epoch(), deviceSk, expiresAt }));
  }

  /** An entry that is lost now is repeated with the next regular one. */
  const tryToSay = (more: Pick<RosterEntry, 'reply'>, withProfile: boolean) =>
    void say(more, withProfile).catch(() => {});

  function beat(): void {
    needs.onHeartbeat();
    tryToSay({}, nowSeconds(clock) >= sharedAt + PROFILE_EVERY_SECONDS);
  }

  /** Settles when a relay has the entry, or after this time. */
  async function sayGoodbye(milliseconds: number): Promise<void> {
    const heard = say({ reply: true, left: true }, false).catch(() => {});
    let stopWaiting = () => {};
    const enough = new Promise<void>((resolve) => {
      stopWaiting = clock.later(resolve, milliseconds);
    });
    await Promise.race([heard, enough]);
    stopWaiting();
  }

  /** The later of two changes counts, also when the clock was set back in between. */
  const later = (before = 0) => Math.max(clock.nowMs(), before + 1);

  function stop(): void {
    stopHeartbeat?.();
    stopGreeting?.();
    stopHeartbeat = null;
    stopGreeting = null;
  }

  return {
    entry,
    profile: () => shared.profile ?? null,
    start() {
      if (!context.live()) return;
      stopHeartbeat?.();
      stopHeartbeat = timers.every('heartbeat', HEARTBEAT_MS, beat);
      tryToSay({}, true);
    },
    update({ profile, ...change } = {}) {
      const isRenamed = change.name !== undefined && change.name !== said.name;
      said = { ...said, ...(isRenamed && { nameAt: later(said.nameAt) }), ...change };
      if (profile) shared = { profile, profileAt: later(shared.profileAt) };
      if (stopHeartbeat) tryToSay({ reply: true }, profile !== undefined);
    },
    async announce(change) {
      said = { ...said, ...change };
      const answer = stopHeartbeat && (await say({ reply: true }, false));
      // the entry was not sent, because all relays have asked for a pause
      const isHeld = isRecord(answer) && answer.held === true;
      if (answer === null || isHeld || clock.steadyMs() < unheardUntil) throw new Error(NOT_HEARD);
    },
    greet() {
      if (!stopHeartbeat) return;
      stopGreeting ??= timers.after('reply', random() * GREETING_MS, () => {
        stopGreeting = null;
        tryToSay({ reply: true }, true);
      });
    },
    async stepOut() {
      if (stopHeartbeat) await sayGoodbye(STEP_OUT_MS);
    },
    async farewell() {
      if (!stopHeartbeat) return;
      stop();
      said = { ...said, tracks: [], claims: new Map(), call: undefined };
      await sayGoodbye(FAREWELL_MS);
    },
  };
}
