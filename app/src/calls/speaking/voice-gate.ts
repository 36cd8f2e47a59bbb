/** Levels are root mean squares of the sound, from 0 to 1. */
export const SPEAKING_THRESHOLDS = { on: 0.02, off: 0.01, hangoverMs: 400 };

/** Tells from how loud somebody is whether they speak. The short silence between two words does not end it. */
export class VoiceActivityGate {
  #speaking = false;
  #quietSince: number | null = null;

  update(level: number, now: number): boolean {
    const { on, off, hangoverMs } = SPEAKING_THRESHOLDS;
    if (level >= (this.#speaking ? off : on)) {
      this.#speaking = true;
      this.#quietSince = null;
    } else if (this.#speaking) {
      this.#quietSince ??= now;
      this.#speaking = now - this.#quietSince < hangoverMs;
    }
    return this.#speaking;
  }
}

/** Several people, each with a gate of their own. */
export class SpeakingTracker {
  readonly #gates = new Map<string, VoiceActivityGate>();
  #speaking: ReadonlySet<string> = new Set();

  get speaking(): ReadonlySet<string> {
    return this.#speaking;
  }

  /** Whoever is not among the levels has gone. Gives whether others speak now than before. */
  update(levels: ReadonlyMap<string, number>, now: number): boolean {
    const before = this.#speaking;
    for (const speaker of this.#gates.keys()) if (!levels.has(speaker)) this.#gates.delete(speaker);
    this.#speaking = new Set(
      [...levels].flatMap(([speaker, level]) => (this.#step(speaker, level, now) ? speaker : [])),
    );
    return before.size !== this.#speaking.size || [...before].some((speaker) => !this.#speaking.has(speaker));
  }

  #step(speaker: string, level: number, now: number): boolean {
    const gate = this.#gates.get(speaker) ?? new VoiceActivityGate();
    this.#gates.set(speaker, gate);
    return gate.update(level, now);
  }
}
