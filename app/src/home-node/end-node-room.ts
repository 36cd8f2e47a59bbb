import { nowSeconds } from '../../../lib/flow/clock.ts';
import { checkNodeAccess } from '../../../lib/home-node/access.ts';
import {
  type NewNodeClosure,
  prepareNodeClosure,
  runNodeClosure,
  type StagedNodeClosure,
  stageNodeClosure,
} from '../../../lib/home-node/closing.ts';
import { AHEAD_SECONDS } from '../../../lib/home-node/node-event.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { readRoomEpochRecord } from '../records/epoch-records.ts';
import { closureStore, pendingClosure, readNodePairing, removeNodeOperation } from '../records/node-pairing.ts';
import { createNodeLedger } from './ledger.ts';
import type { NodeRoom } from './node-room.ts';
import { lastWordsOf } from './own-ending.ts';

type Ending = Pick<NewNodeClosure, 'authoritySk' | 'destruct' | 'notices'> & { readonly secret: Uint8Array };

export type NodeRoomEnding = {
  /** The last changes of the room's key, which say that it is over. */
  readonly lastWords: readonly NostrEvent[];
  /** Whether members delete what they have. An earlier word that the node had taken, without an answer, cannot be changed. */
  readonly destruct: boolean;
};

/** Ends a room for everybody. Rejects when the node goes on with it, or nobody knows: then the same word may be said again. */
export async function endNodeRoom(home: NodeRoom, ending: Ending): Promise<NodeRoomEnding> {
  const { node, participant: account, device, grant, needs } = home;
  const { records, requests } = needs;
  const { room: roomId } = node;
  const store = closureStore(records, roomId);
  const unconfirmed = pendingClosure(records, roomId, account, nowSeconds(requests.clock));
  // the node may never have heard of it, and this time the person may want another end
  const isUnheard =
    unconfirmed !== null &&
    (await checkNodeAccess(requests, node, grant, device).catch(() => null))?.state === 'active';
  if (isUnheard) removeNodeOperation(records, unconfirmed.reference);
  const staged = unconfirmed && !isUnheard ? unconfirmed : await prepare(home, ending);
  try {
    await runNodeClosure(requests, staged, localIdentity(ending.authoritySk), store);
  } catch (error) {
    // the answer may be lost, or the request
    const access = await checkNodeAccess(requests, node, grant, device).catch(() => null);
    // it has begun to put everybody out, and has to hear the rest
    if (!access || access.state === 'reset') throw error;
    store.forgetRoom(staged.reference);
    if (access.state !== 'closed') {
      // the node has not heard of it, and will never confirm it
      removeNodeOperation(records, staged.reference);
      throw error;
    }
  }
  return { lastWords: lastWordsOf(staged.instruction), destruct: staged.instruction.destruct };
}

async function prepare(home: NodeRoom, { authoritySk, secret, destruct, notices }: Ending): Promise<StagedNodeClosure> {
  const { node, participant: account, needs } = home;
  const { records, requests, ledgers } = needs;
  const { origin, serviceKey, room: roomId } = node;
  const kept = parseJson((await ledgers.get(roomId)) ?? '');
  const granted = createNodeLedger(node, authoritySk, kept).grants.map(({ grant }) => grant.createdAt);
  const now = nowSeconds(requests.clock);
  const instruction = prepareNodeClosure({
    node,
    authoritySk,
    roomSecret: secret,
    current: readRoomEpochRecord(records, roomId) ?? { epoch: 0, secret },
    destruct,
    notices,
    now,
    // the clock of another computer may be ahead. A date that no node takes would keep the room from ending
    resetFloor: Math.min(Math.max(0, ...granted), now + AHEAD_SECONDS),
  });
  const own = readNodePairing(records, account);
  const pairing = own?.serviceKey === serviceKey ? own : { v: 1 as const, origin, serviceKey, owner: account };
  return stageNodeClosure(pairing, node, instruction, now);
}
