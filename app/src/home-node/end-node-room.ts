import { nowSeconds } from '../../../lib/flow/clock.ts';
import { checkNodeAccess } from '../../../lib/home-node/access.ts';
import {
  type NewNodeClosure,
  prepareNodeClosure,
  runNodeClosure,
  stageNodeClosure,
} from '../../../lib/home-node/closing.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { readRoomEpochRecord } from '../records/epoch-records.ts';
import { closureStore, pendingClosure, readNodePairing, removeNodeOperation } from '../records/node-pairing.ts';
import type { NodeRoom } from './node-room.ts';

type Ending = Pick<NewNodeClosure, 'authoritySk' | 'destruct'> & { readonly secret: Uint8Array };

/** Ends a room for everybody. Rejects when the node goes on with it, or nobody knows: then the same word may be said again. */
export async function endNodeRoom(home: NodeRoom, { authoritySk, secret, destruct }: Ending): Promise<void> {
  const { node, participant: account, device, grant, needs } = home;
  const { records, requests } = needs;
  const { origin, serviceKey, room: roomId } = node;
  const now = nowSeconds(requests.clock);
  const own = readNodePairing(records, account);
  const pairing = own?.serviceKey === serviceKey ? own : { v: 1 as const, origin, serviceKey, owner: account };
  const current = readRoomEpochRecord(records, roomId) ?? { epoch: 0, secret };
  const prepare = () => prepareNodeClosure({ node, authoritySk, roomSecret: secret, current, destruct, now });
  const staged = pendingClosure(records, account, roomId, now) ?? stageNodeClosure(pairing, node, prepare(), now);
  const store = closureStore(records, roomId);
  try {
    await runNodeClosure(requests, staged, localIdentity(authoritySk), store);
  } catch (error) {
    // the answer may be lost, or the request
    const access = await checkNodeAccess(requests, node, grant, device).catch(() => null);
    if (access) store.forgetRoom(staged.reference);
    if (access?.state === 'closed') return;
    // the node has not heard of it, and will never confirm it
    if (access) removeNodeOperation(records, staged.reference);
    throw error;
  }
}
