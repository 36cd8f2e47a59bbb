import { sha256 } from '../../crypto/hash.ts';
import { type Clock, every, nowSeconds, type Seconds } from '../../flow/clock.ts';
import type { RoomSession } from '../room-session.ts';

type EpochInUse = {
  /** The id by which relays know the epoch. */
  readonly id: string;
  readonly since: Seconds;
  /** When the newest message of a member other than the keeper was sent. 0 for none. */
  readonly heardAt: Seconds;
};

export type CalendarNeeds = {
  readonly session: Pick<RoomSession, 'participant' | 'chat' | 'channel'>;
  readonly clock: Clock;
  readonly periodSeconds: Seconds;
  channels(): readonly string[];
  /** Since when the room has its present key. */
  since(): Seconds;
  rekey(): Promise<void>;
};

const LONGEST_JITTER_SECONDS = 6 * 60 * 60;
const FIRST_CHECK_MS = 60_000;
const CHECK_EVERY_MS = 60 * 60 * 1000;

/** Changes the room's key when it has been in use for long enough. Returns a function that ends this. */
export function followCalendar({ session, clock, periodSeconds, channels, since, rekey }: CalendarNeeds): () => void {
  let isRunning = false;
  // a conversation receives messages only once it is open
  const logs = () => [session.chat, ...channels().map((name) => session.channel(name))];

  function heardAt(): Seconds {
    const others = logs()
      .flatMap((log) => log.messages())
      .filter(({ participant }) => participant !== session.participant);
    return others.reduce((latest, { sentAt }) => Math.max(latest, sentAt), 0);
  }

  async function check(): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    try {
      const epoch = { id: session.chat.stream, since: since(), heardAt: heardAt() };
      if (epochRotationDue(epoch, periodSeconds, nowSeconds(clock))) await rekey();
    } catch (error) {
      console.warn('room agent: the key could not be changed by the calendar:', error);
    } finally {
      isRunning = false;
    }
  }

  logs();
  const stops = [clock.later(check, FIRST_CHECK_MS), every(clock, CHECK_EVERY_MS, check)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Whether another key is due. A room without messages under this one keeps it. */
export function epochRotationDue({ id, since, heardAt }: EpochInUse, periodSeconds: Seconds, now: Seconds): boolean {
  if (!(periodSeconds > 0) || !Number.isFinite(periodSeconds) || heardAt <= since) return false;
  return now >= since + periodSeconds + jitterOf(id);
}

/** Without this, relays could tell by the date of their first rekey which rooms one program keeps. */
function jitterOf(id: string): number {
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = sha256(id.toLowerCase());
  return [a, b, c, d, e, f].reduce((sum, byte) => sum * 256 + byte, 0) % LONGEST_JITTER_SECONDS;
}
