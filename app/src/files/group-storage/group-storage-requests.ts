import { uploadAuthorisation, uploadAuthorisationLifetime } from '../../../../lib/files/blossom.ts';
import {
  blossomAuthorizationHeader,
  discard,
  getAuthorisation,
  serverRequest,
} from '../../../../lib/files/blossom-request.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { inTime } from '../../../../lib/flow/until-aborted.ts';
import { type NodeGrantLedger, newestGrant } from '../../../../lib/node-grants/grant-ledger.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import type { ClockGuard } from './group-storage-clock.ts';

/** One of the group's computers: its address, and its name in grants and tokens. */
export type StorageNode = { readonly base: string; readonly host: string };

export type StorageRequestsNeeds = {
  readonly fetch: typeof fetch;
  readonly clock: Clock;
  readonly deviceSk: Uint8Array;
  readonly grants: NodeGrantLedger;
  readonly clockGuard: ClockGuard;
  onAcknowledged(): void;
};

export type BlobRequest = {
  readonly scope: 'get' | 'upload';
  readonly hash: string;
  readonly path: string;
  readonly init: RequestInit & { readonly body?: Blob };
  /** One that tells how much is out. */
  readonly fetch?: typeof fetch | undefined;
  readonly signal: AbortSignal;
};

/** What a node is asked, and how. No answer is null. */
export type StorageRequests = {
  /** As a stranger would ask. */
  plain(url: string, init: RequestInit, signal: AbortSignal): Promise<Response | null>;
  /** In this device's name. A node that has not heard of its grant is told, and asked once more. */
  signed(node: StorageNode, request: BlobRequest): Promise<Response | null>;
  /** Hands a node a grant, or the end of one. */
  post(node: StorageNode, event: NostrEvent, signal: AbortSignal): Promise<'taken' | 'refused' | 'unanswered'>;
};

const ANSWER_TIMEOUT_MS = 30_000;

export function createStorageRequests(needs: StorageRequestsNeeds): StorageRequests {
  const { fetch, clock, deviceSk, grants, clockGuard } = needs;

  /** Waits for the beginning of the answer; a file's own bytes may take longer. */
  function plain(url: string, init: RequestInit, signal: AbortSignal): Promise<Response | null> {
    const ask = (wanted: AbortSignal) => fetch(url, { ...serverRequest(wanted), ...init });
    return inTime(clock, ANSWER_TIMEOUT_MS, 'The node does not answer.', ask, signal).catch(() => null);
  }

  async function post(node: StorageNode, event: NostrEvent, signal: AbortSignal) {
    const headers = { 'Content-Type': 'application/json' };
    const init = { method: 'POST', headers, body: JSON.stringify(event) };
    const response = await plain(`${node.base}/groups/v1/events`, init, signal);
    discard(response);
    if (!response || isTrouble(response)) return 'unanswered';
    // 409: it knows the event, or a newer one
    if (![200, 201, 409].includes(response.status)) return 'refused';
    grants.acknowledge(node.host, event.id);
    needs.onAcknowledged();
    return 'taken';
  }

  function send({ base, host }: StorageNode, request: BlobRequest): Promise<Response | null> {
    const { scope, hash, path, init, signal } = request;
    const now = nowSeconds(clock);
    const token =
      scope === 'upload'
        ? uploadAuthorisation(hash, new URL(base).origin, now, uploadAuthorisationLifetime(init.body?.size ?? 0))
        : getAuthorisation(hash, host, now);
    const headers = { ...init.headers, Authorization: blossomAuthorizationHeader(signEvent(token, deviceSk)) };
    const url = base + path;
    // how long an upload takes, nobody knows
    return scope === 'upload'
      ? (request.fetch ?? fetch)(url, { ...serverRequest(signal), ...init, headers }).catch(() => null)
      : plain(url, { ...init, headers }, signal);
  }

  async function signed(node: StorageNode, request: BlobRequest): Promise<Response | null> {
    let response = await send(node, request);
    if (response?.status === 403 && response.headers.get('X-Reason') === 'not-granted') {
      const grant = newestGrant(grants.grantsFor(node.host, nowSeconds(clock)));
      if (grant && (await post(node, grant.event, request.signal)) === 'taken') {
        discard(response);
        response = await send(node, request);
      }
    }
    if (response) clockGuard.check(response);
    return response;
  }

  return { plain, signed, post };
}

/** The node, or something on the way to it, is out of order. */
export const isTrouble = ({ status }: Response): boolean => status === 429 || status >= 500;
