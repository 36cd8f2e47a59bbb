import type { Clock } from '../../../lib/flow/clock.ts';

export type Chime = {
  /** To be called when the person presses something: before that, engines play no sound. */
  unlock(): void;
  /** At most once in a while, unless the person asks for it. */
  play(force?: boolean): Promise<void>;
};

export type ChimeNeeds = {
  readonly clock: Clock;
  /** Made when it is first needed. */
  createContext(): AudioContext;
};

const BETWEEN_CHIMES_MS = 5000;

/** Together they sound like a small bell. In seconds. */
const PARTIALS = [
  { frequency: 523.25, peak: 0.11, end: 2.2 },
  { frequency: 1049.6, peak: 0.035, end: 1.5 },
  { frequency: 1467, peak: 0.015, end: 0.8 },
];
const RISE = 0.012;
/** Falling sound never reaches zero. */
const SILENCE = 0.0001;
const AFTER = 0.05;

/** Makes its own sound: there is no file to load when something has to be heard at once. */
export function createChime({ clock, createContext }: ChimeNeeds): Chime {
  let context: AudioContext | null = null;
  let lastAt = Number.NEGATIVE_INFINITY;

  async function running(): Promise<AudioContext | null> {
    context ??= createContext();
    if (context.state === 'suspended') await context.resume();
    return context.state === 'running' ? context : null;
  }

  /** Nobody is to be told that a bell did not ring. */
  const quietly = (work: Promise<unknown>) =>
    work.then(
      () => {},
      (error) => console.warn('The sound of notices failed:', error),
    );

  async function ring(): Promise<void> {
    const playing = await running();
    if (!playing) return;
    const { currentTime: now } = playing;
    for (const { frequency, peak, end } of PARTIALS) {
      const [tone, gain] = [playing.createOscillator(), playing.createGain()];
      tone.frequency.value = frequency;
      gain.gain.setValueAtTime(0, now);
      gain.gain.linearRampToValueAtTime(peak, now + RISE);
      gain.gain.exponentialRampToValueAtTime(SILENCE, now + end);
      tone.connect(gain).connect(playing.destination);
      tone.onended = () => {
        tone.disconnect();
        gain.disconnect();
      };
      tone.start(now);
      tone.stop(now + end + AFTER);
    }
  }

  return {
    unlock: () => void quietly(running()),
    async play(force = false) {
      const now = clock.steadyMs();
      if (!force && now - lastAt < BETWEEN_CHIMES_MS) return;
      lastAt = now;
      await quietly(ring());
    },
  };
}
