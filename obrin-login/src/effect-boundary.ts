/**
 * Lets a caller keep the moment at which the holder of the key is asked in its own hands: the account may have changed while
 * an extension was waking up. `start` makes its last checks, calls `run` exactly once and gives back what that gave.
 */
export type SignerEffectBoundary = {
  start<T>(run: () => Promise<T>): Promise<T>;
};

/**
 * Runs what asks the key's holder, inside the boundary when there is one. Ends only when the holder has answered, so that
 * nothing goes on behind the caller's back.
 */
export async function runInBoundary<T>(
  boundary: SignerEffectBoundary | undefined,
  effect: () => Promise<T>,
): Promise<T> {
  if (!boundary) return effect();
  if (typeof boundary.start !== 'function') throw new Error('invalid-signer-effect-boundary');

  let asked: Promise<T> | null = null;
  let settled = false;
  const run = async (): Promise<T> => {
    if (asked || settled) throw new Error('signer-effect-already-started-or-settled');
    // Takes its place before the effect begins, which may call back.
    asked = Promise.resolve().then(effect);
    return asked;
  };

  try {
    const given = await boundary.start(run);
    settled = true;
    if (!asked) throw new Error('signer-effect-not-started');
    const result = await (asked as Promise<T>);
    if (!Object.is(given, result)) throw new Error('signer-effect-result-substituted');
    return result;
  } finally {
    settled = true;
    await (asked as Promise<T> | null)?.catch(() => {});
  }
}
