import { discard } from '../../files/blossom-request.ts';
import { messageOf } from '../../message-of.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { readBytes } from './read-bytes.ts';
import { SNAPSHOT_READ_BOUNDS, type SnapshotReadInput } from './read-input.ts';
import { readSnapshot, type SnapshotReadNeeds, type SnapshotReadOutcome } from './read-snapshot.ts';
import type { FetchedAnswer, FromReader, PageAnswer, ReaderPort, ReaderRequest, ToReader } from './reader-messages.ts';

const DEADLINE_MS = 300_000;

/** The thread itself failed: before it said anything ("load"), or later. */
export class SnapshotWorkerError extends Error {
  override readonly name = 'SnapshotWorkerError';
  readonly stage: 'load' | 'run';

  constructor(stage: 'load' | 'run', text: string) {
    super(`Snapshot read worker failed (${stage}): ${text}`);
    this.stage = stage;
  }
}

type ReaderWorker = PagePort & Pick<Worker, 'terminate'>;

type PagePort = ReaderPort & Pick<Worker, 'onmessageerror'> & Partial<Pick<Worker, 'onerror'>>;

const openReader = (): ReaderWorker =>
  new Worker(new URL('./reader-worker.ts', import.meta.url), { type: 'module', name: 'snapshot-read' });

/** Reads a snapshot as `readSnapshot` does, but on another thread: a large board would keep the page from answering. */
export async function readSnapshotOffThread(
  input: SnapshotReadInput,
  needs: SnapshotReadNeeds,
  openWorker = openReader,
): Promise<SnapshotReadOutcome> {
  let worker: ReaderWorker;
  try {
    worker = openWorker();
  } catch (error) {
    console.warn('Snapshot read runs on the page: no worker', error);
    return readSnapshot(input, needs);
  }
  try {
    return await readSnapshotOverPort(worker, input, needs);
  } catch (error) {
    if (!(error instanceof SnapshotWorkerError) || error.stage !== 'load') throw error;
    console.warn('Snapshot read runs on the page:', error.message);
    return await readSnapshot(input, needs);
  } finally {
    worker.terminate();
  }
}

/** Asks relays and file servers for the thread at the other end, until that has a result. */
export async function readSnapshotOverPort(
  port: PagePort,
  input: SnapshotReadInput,
  { stored, fetch, clock, signal }: SnapshotReadNeeds,
): Promise<SnapshotReadOutcome> {
  signal?.throwIfAborted();
  const over = new AbortController();
  const running = new Map<number, AbortController>();
  const post = (message: ToReader, transfer: Transferable[] = []) => port.postMessage(message, transfer);

  async function serve(request: ReaderRequest): Promise<void> {
    const { type, id } = request;
    const ending = new AbortController();
    running.set(id, ending);
    const tell = (event: NostrEvent, via?: string) => post({ type: 'event', id, event, via });
    const work =
      request.type === 'query'
        ? stored(request.filters, tell, ending.signal).then((result) => ({ type: 'query-done', id, result }) as const)
        : download(request, fetch, ending.signal);
    const failed = (error: unknown) => ({ type: `${type}-failed`, id, message: messageOf(error) }) as const;
    const answer: PageAnswer = await work.catch(failed);
    running.delete(id);
    if (!ending.signal.aborted) post(answer, answer.type === 'fetched' && answer.body ? [answer.body] : []);
  }

  const outcome = new Promise<SnapshotReadOutcome>((resolve, reject) => {
    let hasStarted = false;
    port.onmessage = ({ data }: MessageEvent<FromReader>) => {
      hasStarted = true;
      if (data.type === 'result') resolve(data.result);
      else if (data.type === 'error') reject(new Error(data.message));
      else if (data.type === 'query' || data.type === 'fetch') void serve(data);
      else running.get(data.id)?.abort();
    };
    port.onmessageerror = () => reject(new SnapshotWorkerError('run', 'a message could not be read'));
    // a script that is missing says nothing more
    port.onerror = ({ message }) =>
      reject(new SnapshotWorkerError(hasStarted ? 'run' : 'load', message || 'error event'));
    signal?.addEventListener('abort', () => reject(signal.reason), { signal: over.signal });
    const stopWaiting = clock.later(() => resolve({ status: 'incomplete' }), DEADLINE_MS);
    over.signal.addEventListener('abort', stopWaiting);
  });
  try {
    post({ type: 'read', input });
    return await outcome;
  } finally {
    over.abort();
    for (const ending of running.values()) ending.abort();
    port.onmessage = null;
    port.onmessageerror = null;
    port.onerror = null;
    post({ type: 'abort' });
  }
}

async function download(
  { id, url, init }: ReaderRequest & { readonly type: 'fetch' },
  fetch: SnapshotReadNeeds['fetch'],
  signal: AbortSignal,
): Promise<FetchedAnswer> {
  const response = await fetch(url, { ...init, signal });
  const { ok, status, statusText } = response;
  const headers = [...response.headers];
  if (!ok) discard(response);
  const body = ok && response.body ? await readBytes(response, SNAPSHOT_READ_BOUNDS.trustedBytes) : null;
  return { type: 'fetched', id, status, statusText, headers, body: body?.buffer ?? null };
}
