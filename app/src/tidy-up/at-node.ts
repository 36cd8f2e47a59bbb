import { type MakeDeletion, tidyUpDeletion } from '../../../lib/deletion/deletion-request.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type NodeRoomDescriptor, verifyNodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { MONTH_SECONDS } from '../../../lib/home-node/node-event.ts';
import type { DeletionMaterial } from './deletion-material.ts';

/** The node that still has what was left in the room. It deletes that by itself once the room is over. */
export function nodeToTidy({ node, endsAt }: DeletionMaterial, now: Seconds): NodeRoomDescriptor | null {
  const isOver = endsAt !== null && endsAt <= now;
  return node && !isOver ? verifyNodeRoomDescriptor(node, now) : null;
}

/** A room that was made on its node takes nothing that would stay there for ever. */
export function deletionAtNode({ existing, endsAt }: NodeRoomDescriptor): MakeDeletion {
  if (existing) return tidyUpDeletion;
  return (events, now) => {
    const { tags, ...request } = tidyUpDeletion(events, now);
    const expiration = Math.min(now + MONTH_SECONDS, endsAt ?? Number.POSITIVE_INFINITY);
    return { ...request, tags: [...tags, ['expiration', String(expiration)]] };
  };
}
