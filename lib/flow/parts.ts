/**
 * What a life consists of, such as the call and the photos of an open room. Its parts reach each other through what they offer:
 * `roomCall.of(room)`. A part is made when another one first asks for it, or else when the list of all parts comes to it. So none has
 * to stand before another.
 */
export interface Offer<L extends object, T> {
  /** What the part has for this life. Throws where two parts need each other to be made. */
  of(life: L): T;
}

/** An offer that stands apart from its part, for subjects that may not import the part's own. */
interface OpenOffer<L extends object, T> extends Offer<L, T> {
  /** The part. It may have more for those who import it. */
  by<More extends T>(make: (life: L) => More): GivenPart<L, More>;
}

interface GivenPart<L extends object, T> extends Offer<L, T> {
  giveTo(life: L): void;
}

/** A function begins something that no other part asks for. */
export type Part<L extends object> = ((life: L) => unknown) | Offer<L, unknown> | GivenPart<L, unknown>;

/** `name` tells in the log which part has failed. */
export function part<L extends object, T>(name: string, make: (life: L) => T): Offer<L, T> {
  const made = new WeakMap<L, { readonly value: T }>();
  const making = new WeakSet<L>();

  function makeFor(life: L): { readonly value: T } {
    if (making.has(life)) throw new Error(`This part needs itself to be made: ${name}`);
    making.add(life);
    try {
      const next = { value: make(life) };
      made.set(life, next);
      return next;
    } catch (error) {
      throw new Error(`This part failed: ${name}`, { cause: error });
    } finally {
      making.delete(life);
    }
  }

  return { of: (life) => (made.get(life) ?? makeFor(life)).value };
}

export function offer<L extends object, T>(name: string): OpenOffer<L, T> {
  const given = new WeakMap<L, Offer<L, T>>();
  return {
    of(life) {
      const own = given.get(life);
      if (!own) throw new Error(`No part offers this: ${name}`);
      return own.of(life);
    },
    by(make) {
      const own = part(name, make);
      return { of: own.of, giveTo: (life) => void given.set(life, own) };
    },
  };
}

/** Begins all parts of a life. */
export function furnish<L extends object>(life: L, parts: readonly Part<L>[]): void {
  for (const each of parts) if ('giveTo' in each) each.giveTo(life);
  for (const each of parts) {
    if (typeof each === 'function') each(life);
    else each.of(life);
  }
}
