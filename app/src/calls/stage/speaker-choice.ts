/** For so long a picture stays where it is, while people talk over each other. */
export const HOLD_MS = 1500;

/** Since when each person has been speaking without a pause. */
class Runs {
  readonly #since = new Map<string, number>();

  follow(speaking: ReadonlySet<string>, now: number): ReadonlyMap<string, number> {
    for (const id of this.#since.keys()) if (!speaking.has(id)) this.#since.delete(id);
    for (const id of speaking) if (!this.#since.has(id)) this.#since.set(id, now);
    return this.#since;
  }
}

export type Speaker = {
  readonly current: string | null;
  /** When to look again, in milliseconds. */
  readonly recheckIn: number | null;
};

/** Who is shown large. Whoever speaks keeps the place; whoever is silent gives it up after a moment. */
export class SpeakerChooser {
  readonly #runs = new Runs();
  #current: string | null = null;
  #since = Number.NEGATIVE_INFINITY;

  /** Times are in milliseconds that never go back. */
  update(speaking: ReadonlySet<string>, candidates: readonly string[], now: number): Speaker {
    const runs = this.#runs.follow(speaking, now);
    const since = (id: string) => runs.get(id) as number;
    const heard = candidates.filter((id) => runs.has(id)).sort((a, b) => since(a) - since(b));
    const isThere = this.#current !== null && candidates.includes(this.#current);
    if (isThere && (heard.length === 0 || heard.includes(this.#current as string))) return this.#answer();
    const left = this.#since + HOLD_MS - now;
    if (isThere && left > 0) return this.#answer(left);
    this.#current = heard[0] ?? candidates[0] ?? null;
    this.#since = now;
    return this.#answer();
  }

  #answer = (recheckIn: number | null = null): Speaker => ({ current: this.#current, recheckIn });
}

export type StripPlaces = { readonly first: readonly string[]; readonly recheckIn: number | null };

/** Who stands first among the small pictures: whoever spoke last, for longer than a word. */
export class StripOrder {
  readonly #runs = new Runs();
  #order: readonly string[] = [];

  update(speaking: ReadonlySet<string>, pinned: string | null, now: number): StripPlaces {
    let recheckIn: number | null = null;
    for (const [id, since] of this.#runs.follow(speaking, now)) {
      if (this.#order[0] === id) continue;
      const left = since + HOLD_MS - now;
      if (left <= 0) this.#order = [id, ...this.#order.filter((other) => other !== id)];
      else recheckIn = Math.min(recheckIn ?? left, left);
    }
    const first = pinned === null ? this.#order : [pinned, ...this.#order.filter((id) => id !== pinned)];
    return { first, recheckIn };
  }
}
