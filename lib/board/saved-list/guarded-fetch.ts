import { serverReason, serverRequest } from '../../files/blossom-request.ts';
import { readCappedBlob } from '../../files/capped-blob.ts';
import type { Clock } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';

/** What a file server answered, within bounds whatever it sent. */
type ServerAnswer = {
  readonly status: number;
  readonly isOk: boolean;
  readonly body: Uint8Array<ArrayBuffer>;
  /** Why it refused, as far as it says. */
  readonly reason: string;
};

export type ServerRequest = {
  readonly method: 'GET' | 'HEAD' | 'PUT';
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: Uint8Array<ArrayBuffer> | string;
  readonly mostBytes?: number;
};

type GuardedFetch = (url: string, request: ServerRequest) => Promise<ServerAnswer>;

export type GuardedFetchNeeds = {
  readonly fetch: typeof fetch;
  readonly clock: Clock;
  readonly signal: AbortSignal;
  /** How long a server may keep silent. */
  readonly timeoutMs?: number;
};

const DEFAULT_TIMEOUT_MS = 15_000;
const MOST_HEADERS = 32;
const MOST_HEADER_LENGTH = 8192;
/** A message in place of what was asked for. */
const MOST_MESSAGE_BYTES = 8192;
const LONGEST_REASON = 160;

export function createGuardedFetch(needs: GuardedFetchNeeds): GuardedFetch {
  const { fetch, clock, signal, timeoutMs = DEFAULT_TIMEOUT_MS } = needs;
  const wait = <T>(bytes: number, work: () => Promise<T>) =>
    inTime(clock, timeoutMs + travelMs(bytes), 'Stash request timed out', work, signal);

  return async (url, { method, headers = {}, body, mostBytes = MOST_MESSAGE_BYTES }) => {
    const done = new AbortController();
    const init = { ...serverRequest(AbortSignal.any([signal, done.signal])), method, headers, body: body ?? null };
    try {
      const response = await wait(body?.length ?? 0, () => fetch(url, init));
      checkHeaders(response);
      const answer = method === 'HEAD' ? new Uint8Array() : await wait(mostBytes, () => readBody(response, mostBytes));
      const { status, ok } = response;
      const said = ok ? '' : serverReason(response) || new TextDecoder().decode(answer).trim().slice(0, LONGEST_REASON);
      return { status, isOk: ok, body: answer, reason: said ? `${status} — ${said}` : String(status) };
    } finally {
      done.abort();
    }
  };
}

/** Slow lines get a second for 64 KiB. */
const travelMs = (bytes: number) => Math.ceil(bytes / 65_536) * 1000;

function checkHeaders({ headers }: Response): void {
  const lines = [...headers].map((line) => line.join(''));
  if (lines.length > MOST_HEADERS || lines.join('').length > MOST_HEADER_LENGTH) {
    throw new Error('Stash server response metadata exceeds its bound');
  }
}

async function readBody(response: Response, mostBytes: number): Promise<Uint8Array<ArrayBuffer>> {
  const body = await readCappedBlob(response, mostBytes).catch((error: Error) => {
    throw error.name === 'TooManyBytes' ? new Error('Stash server streamed beyond its bound') : error;
  });
  return new Uint8Array(await body.arrayBuffer());
}
