import { discard } from '../../../../lib/files/blossom-request.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { NodeScope } from '../../../../lib/node-grants/access-event.ts';
import type { NodeGrantLedger } from '../../../../lib/node-grants/grant-ledger.ts';
import { nodeHostOf } from '../../../../lib/room/invitations/relay-and-storage-lists.ts';
import type { HoldReason } from './group-storage-error.ts';
import { isTrouble, type StorageNode, type StorageRequests } from './group-storage-requests.ts';
import { isUsableStorageNode } from './storage-node-list.ts';

export type StorageNodesNeeds = {
  nodes(): readonly string[];
  readonly grants: NodeGrantLedger;
  readonly requests: StorageRequests;
  readonly clock: Clock;
  readonly signal: AbortSignal;
  onOpen(): void;
};

/** The group's computers, as far as this device may use them. */
export type StorageNodes = {
  /** Those that let this device do it, the preferred one first. */
  granting(scope: NodeScope, prefer?: string): readonly StorageNode[];
  /** Why there are none. */
  whyNone(): Extract<HoldReason, 'node-open' | 'locked-out' | 'no-grant'>;
  /** Before the first file goes there or comes from there. `open` ones are never used. */
  prepare(node: StorageNode, hash: string): Promise<'ready' | 'open' | 'unreachable'>;
};

export function createStorageNodes(needs: StorageNodesNeeds): StorageNodes {
  const { grants, requests, clock, signal } = needs;
  /** Whether a node gives files to strangers. One that did not answer is asked again. */
  const standings = new Map<string, 'open' | 'closed'>();
  const underway = new Map<string, ReturnType<StorageNodes['prepare']>>();
  /** What a node did not want, by its address and the event's id. */
  const refused = new Set<string>();

  const usable = (): readonly StorageNode[] =>
    [...new Set(needs.nodes())].filter(isUsableStorageNode).map((base) => ({ base, host: nodeHostOf(base) ?? '' }));
  const isOpen = ({ base }: StorageNode) => standings.get(base) === 'open';

  async function probe({ base }: StorageNode, hash: string): Promise<'open' | 'closed' | 'unreachable'> {
    const answer = await requests.plain(`${base}/${hash}`, { method: 'HEAD', redirect: 'manual' }, signal);
    discard(answer);
    if (!answer || isTrouble(answer)) return 'unreachable';
    return answer.status === 401 ? 'closed' : 'open';
  }

  /** The newest grants come from the room, not from whoever keeps it: every device brings what the node may not know. */
  async function bringGrants(node: StorageNode): Promise<void> {
    const now = nowSeconds(clock);
    const own = grants.ownToPost(node.host, now);
    for (const event of [...(own ? [own] : []), ...grants.carry(node.host, now)]) {
      const mark = `${node.base} ${event.id}`;
      if (refused.has(mark)) continue;
      const outcome = await requests.post(node, event, signal);
      if (outcome === 'unanswered') return;
      if (outcome === 'refused') refused.add(mark);
    }
  }

  async function prepareOnce(node: StorageNode, hash: string): ReturnType<StorageNodes['prepare']> {
    const standing = standings.get(node.base) ?? (await probe(node, hash));
    if (standing === 'unreachable') return standing;
    const isNews = !standings.has(node.base);
    standings.set(node.base, standing);
    if (standing === 'open') {
      if (isNews) needs.onOpen();
      return standing;
    }
    await bringGrants(node);
    return 'ready';
  }

  return {
    granting(scope, prefer) {
      const now = nowSeconds(clock);
      return usable()
        .filter(
          (node) => !isOpen(node) && grants.grantsFor(node.host, now).some(({ scopes }) => scopes.includes(scope)),
        )
        .toSorted((a, b) => Number(b.base === prefer) - Number(a.base === prefer));
    },
    whyNone() {
      const nodes = usable();
      const now = nowSeconds(clock);
      if (nodes.length === 0) return 'no-grant';
      if (nodes.every(isOpen)) return 'node-open';
      return nodes.every(({ host }) => grants.lockedOut(host, now)) ? 'locked-out' : 'no-grant';
    },
    prepare(node, hash) {
      const known = underway.get(node.base);
      if (known) return known;
      const work = prepareOnce(node, hash).finally(() => underway.delete(node.base));
      underway.set(node.base, work);
      return work;
    },
  };
}
