import { InvalidVaultError } from '../custody/types.ts';

/** Throws the sentence that is shown, unless it holds. */
export function ensure(holds: unknown, refusal: string): asserts holds {
  if (!holds) throw new Error(refusal);
}

/** Ends the persona, unless its records fit together. */
export function mustFit(holds: unknown, damage: string): asserts holds {
  if (!holds) throw new InvalidVaultError(damage);
}
