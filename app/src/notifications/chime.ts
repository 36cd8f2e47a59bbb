import type { Clock } from '../../../lib/flow/clock.ts';

export type Chime = {
  /** To be called when the person presses something: before that, engines play no sound. */
  unlock(): void;
  /** Plays the bell, at most once in a while, unless the person asks for it. */
  play(force?: boolean): Promise<void>;
};

export type RingSound = {
  /** Plays two notes, which a person who is called hears again and again. */
  ring(): Promise<void>;
};

export type ChimeNeeds = {
  readonly clock: Clock;
  /** Made when it is first needed. */
  createContext(): AudioContext;
};

const BETWEEN_CHIMES_MS = 5000;
/** Two who call at once sound like one. */
const BETWEEN_RINGS_MS = 2500;
/** The engine may keep sounds back until the person presses something. Then all of them would come together. */
const LATEST_MS = 1000;

/** Times are in seconds. */
type Tone = {
  readonly frequency: number;
  readonly peak: number;
  readonly start: number;
  readonly rise: number;
  /** After its start. */
  readonly end: number;
};

/** Together they sound like a small bell. */
const BELL: readonly Tone[] = [
  { frequency: 523.25, peak: 0.11, start: 0, rise: 0.012, end: 2.2 },
  { frequency: 1049.6, peak: 0.035, start: 0, rise: 0.012, end: 1.5 },
  { frequency: 1467, peak: 0.015, start: 0, rise: 0.012, end: 0.8 },
];
const CALL: readonly Tone[] = [
  { frequency: 659.25, peak: 0.085, start: 0, rise: 0.015, end: 0.7 },
  { frequency: 783.99, peak: 0.085, start: 0.32, rise: 0.015, end: 0.7 },
];
/** Falling sound never reaches zero. */
const SILENCE = 0.0001;
const AFTER = 0.05;

/** Makes its own sounds: there is no file to load when something has to be heard at once. */
export function createChime({ clock, createContext }: ChimeNeeds): Chime & RingSound {
  let context: AudioContext | null = null;
  let chimedAt = Number.NEGATIVE_INFINITY;
  let rangAt = Number.NEGATIVE_INFINITY;
  /** How many tones sound, or wait for the engine. */
  let sounding = 0;

  async function running(): Promise<AudioContext | null> {
    context ??= createContext();
    if (context.state === 'suspended') await context.resume();
    return context.state === 'running' ? context : null;
  }

  /** A context that runs wakes the computer hundreds of times a second, also when it is silent. */
  async function rest(): Promise<void> {
    if (sounding === 0 && context?.state === 'running') await context.suspend();
  }

  /** Ignores failures: a bell that did not ring is no news. */
  const quietly = (work: Promise<unknown>) =>
    work.then(
      () => {},
      (error) => console.warn('The sound of notices failed:', error),
    );

  /** Counts a sound. Gives what is to be called at its end. */
  function begin(): () => void {
    sounding++;
    return () => {
      sounding--;
      void quietly(rest());
    };
  }

  async function sound(tones: readonly Tone[]): Promise<void> {
    const askedAt = clock.steadyMs();
    const asked = begin();
    try {
      const playing = await running();
      if (!playing || clock.steadyMs() - askedAt > LATEST_MS) return;
      for (const { frequency, peak, start, rise, end } of tones) {
        const from = playing.currentTime + start;
        const [tone, gain] = [playing.createOscillator(), playing.createGain()];
        tone.frequency.value = frequency;
        gain.gain.setValueAtTime(0, from);
        gain.gain.linearRampToValueAtTime(peak, from + rise);
        gain.gain.exponentialRampToValueAtTime(SILENCE, from + end);
        tone.connect(gain).connect(playing.destination);
        const ended = begin();
        tone.onended = () => {
          tone.disconnect();
          gain.disconnect();
          ended();
        };
        tone.start(from);
        tone.stop(from + end + AFTER);
      }
    } finally {
      asked();
    }
  }

  return {
    unlock: () => void quietly(running().then(rest)),
    async play(force = false) {
      const now = clock.steadyMs();
      if (!force && now - chimedAt < BETWEEN_CHIMES_MS) return;
      chimedAt = now;
      await quietly(sound(BELL));
    },
    async ring() {
      const now = clock.steadyMs();
      if (now - rangAt < BETWEEN_RINGS_MS) return;
      rangAt = now;
      await quietly(sound(CALL));
    },
  };
}
