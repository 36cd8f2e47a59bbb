import type { LockIfFree } from '../../../../lib/flow/lock.ts';

/** As the browser's, for all windows of a test. */
export function createLockIfFree(): LockIfFree {
  const held = new Set<string>();
  return async (name, work) => {
    if (held.has(name)) return null;
    held.add(name);
    return work().finally(() => held.delete(name));
  };
}

/** What the test lets go on when it likes. */
export function createGate<T>() {
  let open: (value: T) => void = () => {};
  const passed = new Promise<T>((resolve) => {
    open = resolve;
  });
  return { open, passed };
}
