import { nowSeconds } from '../../../lib/flow/clock.ts';
import { type ActiveNodeAccess, checkNodeAccess, type NodeAccess } from '../../../lib/home-node/access.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { isGrantValid } from '../../../lib/home-node/member-grant.ts';
import { NodeRequestError } from '../../../lib/home-node/request-error.ts';
import type { NodeRequestNeeds } from '../../../lib/home-node/signed-request.ts';
import type { NodeGrant } from '../../../lib/node-grants/access-event.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';

/** The room's authority has ended this device's access, or all. */
export type NodeEnd = Exclude<NodeAccess, ActiveNodeAccess>;

export type AccessNeeds = {
  readonly requests: NodeRequestNeeds;
  readonly node: NodeRoomDescriptor;
  readonly device: EventSigner;
  /** The grant as this device has it from the last time. */
  readonly grant: NodeGrant;
  /** Whether the person has the room open: then they hear of everything within seconds. */
  isOpen(): boolean;
  /** Gets this device a new grant. Null where another device has to let it in. */
  letSelfInAgain(signal: AbortSignal): Promise<NodeGrant | null>;
  /** The authority has made the grant last longer. */
  renewed(grant: NodeGrant): void;
  /** Told of each answer: the node lets this device in, or does not for now. */
  answered(isIn: boolean, problem?: unknown): void;
  over(end: NodeEnd): void;
};

export interface AccessTracker {
  /** Whether this device may speak to the node. */
  allowed(): boolean;
  /** The access with which the node lets this device into calls. Null until the node has said so. */
  readonly access: ActiveNodeAccess | null;
  /** Asks the node now. */
  refresh(): void;
  close(): void;
}

const OPEN_MS = 5000;
const WATCHED_MS = 60_000;

/**
 * Goes on asking a room's node whether this device may be there. A node that refuses or talks nonsense is given no more events, and
 * ends nothing: that takes a signature of the room's authority.
 */
export function trackNodeAccess(needs: AccessNeeds): AccessTracker {
  const { requests, node, device } = needs;
  const { clock } = requests;
  const closed = new AbortController();
  let { grant } = needs;
  let access: ActiveNodeAccess | null = null;
  // what the authority has signed holds until the node says otherwise
  let isRefused = false;
  let failures = 0;
  let isAsking = false;
  let stopWaiting = () => {};

  const check = () => checkNodeAccess({ ...requests, signal: closed.signal }, node, grant, device);

  async function checkAgain(error: unknown): Promise<NodeAccess> {
    const hasRunOut = !isGrantValid(grant, nowSeconds(clock)) && !isAway(error);
    const next = hasRunOut ? await needs.letSelfInAgain(closed.signal) : null;
    if (!next) throw error;
    grant = next;
    needs.renewed(grant);
    return check();
  }

  async function ask(): Promise<void> {
    try {
      const found = await check().catch(checkAgain);
      if (closed.signal.aborted) return;
      if (found.state !== 'active') {
        close();
        needs.over(found);
        return;
      }
      access = found;
      isRefused = false;
      if (found.grant.createdAt > grant.createdAt) {
        grant = found.grant;
        needs.renewed(grant);
      }
      failures = 0;
      needs.answered(true);
    } catch (error) {
      if (closed.signal.aborted) return;
      isRefused ||= !isAway(error);
      if (failures === 0) console.warn('A home node does not say that this device may be in a room:', error);
      failures += 1;
      needs.answered(false, error);
    }
  }

  async function refresh(): Promise<void> {
    if (isAsking || closed.signal.aborted) return;
    isAsking = true;
    stopWaiting();
    await ask();
    isAsking = false;
    if (closed.signal.aborted) return;
    const wait = needs.isOpen() ? Math.min(OPEN_MS * 2 ** failures, WATCHED_MS) : WATCHED_MS;
    stopWaiting = clock.later(refresh, wait);
  }

  function close(): void {
    closed.abort();
    stopWaiting();
  }

  return {
    allowed: () => !isRefused && !closed.signal.aborted,
    get access() {
      return access;
    },
    refresh: () => void refresh(),
    close,
  };
}

const isAway = (error: unknown) => error instanceof NodeRequestError && error.reason === 'unavailable';
