import { every, nowSeconds } from '../../../lib/flow/clock.ts';
import { listNodeRooms, wipeNodeRoom } from '../records/node-rooms.ts';
import { type LetSelfInNeeds, letSelfIn } from './let-self-in.ts';

export type NodeRoomKeepersNeeds = LetSelfInNeeds & {
  /** Whether the room stands in the person's list. One that is being made does not yet. */
  isListed(roomId: string): boolean;
  /** This device can watch over the room now. */
  entered(roomId: string): void;
};

const LOOK_MS = 60_000;

/**
 * Brings the rooms that somebody keeps on their node to this computer, too: the key came with their account, and from then on a watch
 * keeps each room also here. Gives the end of that.
 */
export function startNodeRoomKeepers({ isListed, entered, ...needs }: NodeRoomKeepersNeeds): () => void {
  const { records, requests, owner } = needs;
  const ended = new AbortController();
  let isBusy = false;

  async function look(): Promise<void> {
    const account = owner()?.pubkey;
    if (isBusy || account === undefined) return;
    isBusy = true;
    for (const room of listNodeRooms(records, account, nowSeconds(requests.clock))) {
      const { room: roomId, endsAt = Number.POSITIVE_INFINITY } = room.node;
      try {
        const isWaiting =
          room.phase === 'creating' && !room.source && isListed(roomId) && endsAt > nowSeconds(requests.clock);
        if (!isWaiting || ended.signal.aborted) continue;
        await letSelfIn({ ...needs, requests: { ...requests, signal: ended.signal } }, room);
        entered(roomId);
      } catch (error) {
        console.warn('A room on a home node cannot be kept from this computer yet:', error);
      } finally {
        wipeNodeRoom(room);
      }
    }
    isBusy = false;
  }

  void look();
  const stop = every(requests.clock, LOOK_MS, () => void look());
  return () => {
    stop();
    ended.abort();
  };
}
