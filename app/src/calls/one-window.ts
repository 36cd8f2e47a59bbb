/**
 * Windows of one profile speak with one key, so others could not tell them apart on a call. Whoever joins last takes the call over.
 * Gives what says that it has ended here.
 */
export function holdCall(locks: LockManager, device: string, takenOver: () => void): () => void {
  const { promise: isOver, resolve } = Promise.withResolvers<void>();
  let isHeld = true;
  locks
    .request(`quendle-call:${device}`, { steal: true }, () => isOver)
    // this window may join again before the engine has let go
    .catch(() => isHeld && takenOver());
  return () => {
    isHeld = false;
    resolve();
  };
}
