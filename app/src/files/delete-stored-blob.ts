import { isHexKey } from '../../../lib/check.ts';
import type { DeleteOutcome } from '../../../lib/files/blossom-delete.ts';
import {
  BLOSSOM_AUTH_KIND,
  blossomAuthorizationHeader,
  discard,
  serverReason,
  serverRequest,
} from '../../../lib/files/blossom-request.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../lib/nostr/event-verifier.ts';
import type { BlobPresence } from './group-storage/group-storage.ts';

export type StoredBlobDeletion = {
  readonly fetch: typeof fetch;
  /** Also ends the waiting for a node that does not answer. */
  readonly signal: AbortSignal;
  /** Asks in this device's name whether the file is still there. Without it, anybody's question must do. */
  confirm?(url: string, hash: string): Promise<BlobPresence>;
};

/** A deleted file may have a detail, too. */
export type StoredBlobOutcome = DeleteOutcome | { readonly status: 'deleted'; readonly detail: string };

/**
 * Deletes a file from the group's storage. Unlike a public server, a node answers only devices of the room: whoever has lost
 * access since can still delete, but not see that the file is gone. Never throws.
 */
export async function deleteStoredBlob(
  url: string,
  authorisation: NostrEvent,
  { fetch, signal, confirm }: StoredBlobDeletion,
): Promise<StoredBlobOutcome> {
  const failed = (detail: string): StoredBlobOutcome => ({ status: 'failed', detail });
  const target = URL.canParse(url) ? new URL(url) : null;
  const hash = target?.pathname.split('/').at(-1) ?? '';
  if (!target || !isHexKey(hash) || !authorises(authorisation, url, target.hostname, hash)) {
    return failed('File deletion authorisation could not be verified.');
  }
  const host = target.hostname;
  const ask = async (init: RequestInit) => {
    const answer = await fetch(url, { ...serverRequest(signal), ...init }).catch(() => null);
    discard(answer);
    return answer;
  };

  const headers = { Authorization: blossomAuthorizationHeader(authorisation) };
  const answer = await ask({ method: 'DELETE', headers });
  if (!answer) return failed(`Could not reach ${host}.`);
  if (answer.status === 409) return failed(`${host} holds the file again.`);
  if (![200, 204, 404].includes(answer.status)) {
    const reason = serverReason(answer).replace(/[^A-Za-z0-9 -]/g, '');
    return failed(`${host} answered ${answer.status}${reason && `: ${reason}`}.`);
  }

  const presence = confirm
    ? await confirm(url, hash).catch((): BlobPresence => 'failed')
    : presenceOf(await ask({ method: 'HEAD' }));
  switch (presence) {
    case 'absent':
      return { status: 'deleted' };
    case 'present':
      return { status: 'kept', detail: `${host} still serves the file.` };
    case 'unconfirmed':
      return {
        status: 'deleted',
        detail: `deleted on ${host}, not confirmed (this device can no longer read there)`,
      };
    case 'failed':
      return failed(`Could not confirm file deletion on ${host}.`);
    default:
      return failed(`${host} answered ${presence} when asked whether the file is gone.`);
  }
}

/** The status of an answer that says neither yes nor no. */
function presenceOf(answer: Response | null): BlobPresence | number {
  if (!answer) return 'failed';
  if (answer.status === 404 || answer.status === 410) return 'absent';
  if (answer.status === 401) return 'unconfirmed';
  return answer.ok ? 'present' : answer.status;
}

function authorises(event: NostrEvent, url: string, host: string, hash: string): boolean {
  const values = (name: string) => event.tags.filter((tag) => tag[0] === name).map((tag) => tag[1]);
  const isOnly = (name: string, value: string) => values(name).length === 1 && values(name)[0] === value;
  const hasTarget = values('quendle-delete-target-v1').length > 0;
  return (
    event.kind === BLOSSOM_AUTH_KIND &&
    isOnly('t', 'delete') &&
    isOnly('x', hash) &&
    isOnly('server', host) &&
    (!hasTarget || isOnly('quendle-delete-target-v1', url)) &&
    verifyEventUncached(event)
  );
}
