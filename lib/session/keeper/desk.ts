/** Several windows may have the key of a room's authority. Only the one at the desk answers for the room. */
export type Desk = {
  /**
   * `begin` is called when this window gets the desk, and returns a function that ends its work, because another window may
   * replace it at any time. When the desk is free again, `begin` is called anew. Returns a function that leaves the desk.
   */
  take(begin: () => () => void): () => void;
};

/** For a program with a single window. */
export const ONLY_DESK: Desk = { take: (begin) => begin() };

/** An open room replaces a watch of the same room, and keeps the desk against other open rooms. */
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
        // only the holder of the outer lock takes the inner one from others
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
