/** Throws the sentence that is shown, unless it holds. */
export function ensure(holds: unknown, refusal: string): asserts holds {
  if (!holds) throw new Error(refusal);
}
