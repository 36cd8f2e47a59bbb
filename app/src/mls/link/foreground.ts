import type { Owner } from '../../../../lib/flow/attempt.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';

/** One thing that a person does with their private groups. What serves it registers here how it ends. */
export type Operation = Omit<Life, 'close'>;

/** "interrupted": the person has turned to something else. What was saved until then stays. */
type OperationResult<T> =
  { readonly state: 'done'; readonly value: T } | { readonly state: 'busy' } | { readonly state: 'interrupted' };

/** Lets people do one thing at a time with their private groups. A window has one. */
export interface OperationForeground {
  /**
   * `owner` is the dialog in which the person asked for it. Work for one that is closed gives "interrupted", and nothing new begins
   * before it has ended: so it may not leave anything behind for which it did not wait.
   */
  run<T>(owner: Owner, work: (operation: Operation) => Promise<T>): Promise<OperationResult<T>>;
}

type Running = { readonly current: () => boolean; readonly ended: Promise<unknown> };

export function createOperationForeground(): OperationForeground {
  let running: Running | null = null;

  async function perform<T>(
    { operation, close }: ReturnType<typeof begin>,
    work: (operation: Operation) => Promise<T>,
  ): Promise<OperationResult<T>> {
    try {
      const value = await work(operation);
      if (operation.current()) return { state: 'done', value };
      wipeAll(value);
      return { state: 'interrupted' };
    } catch (error) {
      if (!operation.current()) return { state: 'interrupted' };
      throw error;
    } finally {
      await close();
      running = null;
    }
  }

  return {
    async run(owner, work) {
      while (running) {
        if (running.current()) return { state: 'busy' };
        await running.ended;
      }
      if (!owner.current()) return { state: 'interrupted' };
      const begun = begin(owner);
      const result = perform(begun, work);
      running = { current: begun.operation.current, ended: result.catch(() => {}) };
      return result;
    },
  };
}

function begin(owner: Owner) {
  const { signal, onClose, close, current: isOpen } = createLife();
  const current = () => isOpen() && owner.current();
  owner.signal?.addEventListener('abort', () => void close(), { signal });
  return { operation: { signal, current, onClose }, close };
}

/** Wipes all bytes in a result that no caller gets. */
function wipeAll(value: unknown, seen = new Set<unknown>()): void {
  if (typeof value !== 'object' || value === null || seen.has(value)) return;
  seen.add(value);
  if (ArrayBuffer.isView(value)) new Uint8Array(value.buffer, value.byteOffset, value.byteLength).fill(0);
  else for (const part of Object.values(value)) wipeAll(part, seen);
}
