/** The result of a check of received data. */
export type Checked<T> = { readonly ok: true; readonly value: T } | { readonly ok: false; readonly reason: string };

class Refusal extends Error {}

/** Ends a check with this reason. For use inside `checked` alone. */
export function refuse(reason: string): never {
  throw new Refusal(reason);
}

export function must(holds: boolean, reason: string): asserts holds {
  if (!holds) refuse(reason);
}

/** Runs a check that is written as a list of conditions. */
export function checked<T>(read: () => T): Checked<T> {
  try {
    return { ok: true, value: read() };
  } catch (error) {
    if (error instanceof Refusal) return { ok: false, reason: error.message };
    throw error;
  }
}

/** Gives the value of another check, or ends the present one with its reason. */
export function mustPass<T>(result: Checked<T>, what = ''): T {
  return result.ok ? result.value : refuse(`${what}${result.reason}`);
}
