import { wipe } from '../../crypto/bytes.ts';
import type { Clock } from '../../flow/clock.ts';
import { messageOf } from '../../message-of.ts';
import type { SnapshotReadInput } from './read-input.ts';
import { readSnapshot, type SnapshotReadNeeds } from './read-snapshot.ts';
import type { FromReader, ReaderPort, ReaderRequest, ToReader } from './reader-messages.ts';

type Told = Exclude<ToReader, { readonly type: 'read' | 'abort' }>;

/** Distributes over the two kinds of requests. */
type WithoutId<Request> = Request extends unknown ? Omit<Request, 'id'> : never;

/** Reads one snapshot, for the page at the other end of the line. */
export function serveSnapshotRead(port: ReaderPort, clock: Clock): void {
  const ending = new AbortController();
  const waiting = new Map<number, (told: Told) => void>();
  let nextId = 0;
  let hasStarted = false;
  const post = (message: FromReader) => port.postMessage(message);

  /** `hear` gives undefined as long as there is no result. */
  function ask<T>(
    request: WithoutId<ReaderRequest>,
    signal: AbortSignal | null | undefined,
    hear: (told: Told) => T | undefined,
  ): Promise<T> {
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      const id = nextId++;
      const end = () => {
        waiting.delete(id);
        signal?.removeEventListener('abort', abort);
      };
      const cancel = (reason: unknown) => {
        end();
        post({ type: `cancel-${request.type}`, id });
        reject(reason);
      };
      const abort = () => cancel(signal?.reason);
      signal?.addEventListener('abort', abort);
      waiting.set(id, (told) => {
        if (told.type === 'query-failed' || told.type === 'fetch-failed') {
          end();
          reject(new Error(told.message));
          return;
        }
        try {
          const result = hear(told);
          if (result === undefined) return;
          end();
          resolve(result);
        } catch (error) {
          cancel(error);
        }
      });
      post({ ...request, id });
    });
  }

  const stored: SnapshotReadNeeds['stored'] = (filters, onEvent, signal) =>
    ask({ type: 'query', filters }, signal, (told) => {
      if (told.type === 'event') onEvent(told.event, told.via);
      return told.type === 'query-done' ? told.result : undefined;
    });

  const fetchByPage: SnapshotReadNeeds['fetch'] = (url, { signal, headers, ...rest } = {}) =>
    ask({ type: 'fetch', url: String(url), init: { ...rest, headers: [...new Headers(headers)] } }, signal, (told) =>
      told.type === 'fetched' ? new Response(told.body, told) : undefined,
    );

  async function read(input: SnapshotReadInput): Promise<void> {
    const needs = { stored, fetch: fetchByPage, clock, signal: ending.signal };
    try {
      post({ type: 'result', result: await readSnapshot(input, needs) });
    } catch (error) {
      post({ type: 'error', message: messageOf(error) });
    } finally {
      for (const { keys } of input.anchor.epochs) wipe(keys.key);
    }
  }

  port.onmessage = ({ data }: MessageEvent<ToReader>) => {
    if (data.type === 'abort') ending.abort(new DOMException('Snapshot read aborted', 'AbortError'));
    else if (data.type !== 'read') waiting.get(data.id)?.(data);
    else if (!hasStarted) {
      hasStarted = true;
      void read(data.input);
    }
  };
}
