/** Several windows may have the key of a room's authority. One of them sits at the desk, and answers for it. */
export type Desk = {
  /**
   * `begin` is called once this window sits there, and may give what ends that: another one may take its place at any time. It is
   * called anew when the place is free again. Gives the way to leave.
   */
  take(begin: () => () => void): () => void;
};

/** Where there are no other windows. */
export const ONLY_DESK: Desk = { take: (begin) => begin() };

/** An open room takes the place of a watch over the same room, and no other open room takes it from there. */
export function createDesk(locks: Pick<LockManager, 'request'>, roomId: string, isOpen: boolean): Desk {
  const name = `quendle-room-keeper:${roomId}`;

  function take(begin: () => () => void): () => void {
    const { promise: isOver, resolve } = Promise.withResolvers<void>();
    const left = new AbortController();
    let end: (() => void) | null = null;

    function standUp(): void {
      end?.();
      end = null;
    }

    async function sit(): Promise<void> {
      if (left.signal.aborted) return;
      end = begin();
      await isOver;
    }

    async function wait(): Promise<void> {
      const { signal } = left;
      try {
        // only whoever holds the outer lock takes the inner one from others
        if (isOpen) await locks.request(`${name}:open`, { signal }, () => locks.request(name, { steal: true }, sit));
        else await locks.request(name, { signal }, sit);
      } catch (error) {
        if (signal.aborted) return;
        const wasThere = end !== null;
        standUp();
        if (wasThere) await wait();
        else console.warn('room keeper: nobody can tell whether another window answers:', error);
      }
    }

    void wait();
    return () => {
      left.abort();
      standUp();
      resolve();
    };
  }

  return { take };
}
