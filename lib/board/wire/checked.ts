/** What a check of received data found. */
export type Checked<T> = { readonly ok: true; readonly value: T } | { readonly ok: false; readonly reason: string };

class Refusal extends Error {}

/** For use inside `checked` alone. */
export function refuse(reason: string): never {
  throw new Refusal(reason);
}

export function must(holds: boolean, reason: string): asserts holds {
  if (!holds) refuse(reason);
}

/** Runs a check that is written as a list of what must hold. */
export function checked<T>(read: () => T): Checked<T> {
  try {
    return { ok: true, value: read() };
  } catch (error) {
    if (error instanceof Refusal) return { ok: false, reason: error.message };
    throw error;
  }
}

/** Inside one check, the value that another one gives. */
export function mustPass<T>(result: Checked<T>, what = ''): T {
  return result.ok ? result.value : refuse(`${what}${result.reason}`);
}
