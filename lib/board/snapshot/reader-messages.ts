import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { StoredQueryOutcome } from '../../session/kit.ts';
import type { SnapshotReadInput } from './read-input.ts';
import type { SnapshotReadOutcome } from './read-snapshot.ts';

/** The worker that reads snapshots has no connections of its own: the page asks relays and file servers for it. */
export type FromReader =
  | ReaderRequest
  | { readonly type: 'cancel-query' | 'cancel-fetch'; readonly id: number }
  | { readonly type: 'result'; readonly result: SnapshotReadOutcome }
  | { readonly type: 'error'; readonly message: string };

export type ReaderRequest =
  | { readonly type: 'query'; readonly id: number; readonly filters: readonly Filter[] }
  | { readonly type: 'fetch'; readonly id: number; readonly url: string; readonly init: FetchInit };

export type ToReader =
  | { readonly type: 'read'; readonly input: SnapshotReadInput }
  | { readonly type: 'abort' }
  | { readonly type: 'event'; readonly id: number; readonly event: NostrEvent; readonly via?: string | undefined }
  | PageAnswer;

/** What ends a request. */
export type PageAnswer =
  | { readonly type: 'query-done'; readonly id: number; readonly result: StoredQueryOutcome }
  | FetchedAnswer
  | { readonly type: 'query-failed' | 'fetch-failed'; readonly id: number; readonly message: string };

export type FetchedAnswer = {
  readonly type: 'fetched';
  readonly id: number;
  readonly status: number;
  readonly statusText: string;
  readonly headers: [name: string, value: string][];
  readonly body: ArrayBuffer | null;
};

/** What a request to a file server says, all but the signal that ends it. */
export type FetchInit = Omit<RequestInit, 'signal' | 'headers'> & { readonly headers: [name: string, value: string][] };

/** One end of the line between page and worker. */
export type ReaderPort = Pick<Worker, 'postMessage' | 'onmessage'>;
