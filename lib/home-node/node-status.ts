/*
 * Asks a paired node for its state on behalf of its owner. The pairing is checked against the
 * account before anything is sent, and the same account signs the request. The answer counts only
 * if it names the service key of the pairing and its fields have the right form; otherwise `sound`
 * throws.
 */
import { isRecord, isWholeNumber } from '../check.ts';
import type { EventSigner } from '../nostr/event.ts';
import { checkNodePairing, type NodePairing } from './pairing.ts';
import { sound } from './request-error.ts';
import { type NodeRequestNeeds, nodeRequest } from './signed-request.ts';

/** The state of a node, for its owner. */
export type NodeStatus = {
  readonly version: string;
  readonly ready: boolean;
  readonly turnReady: boolean;
  readonly relayReady: boolean;
  readonly rooms: number;
  readonly devices: number;
  readonly storeBytes: number | null;
};

export async function nodeStatus(
  needs: NodeRequestNeeds,
  pairing: NodePairing,
  account: EventSigner,
): Promise<NodeStatus> {
  const { origin, serviceKey } = sound(checkNodePairing(pairing, account.pubkey));
  const answer = await nodeRequest(needs, origin, '/node/v1/status', {}, account);
  return sound(answer.v === 1 && answer.serviceKey === serviceKey && readStatus(answer));
}

function readStatus(answer: unknown): NodeStatus | null {
  if (!isRecord(answer)) return null;
  // `paired` and `pending` are not passed on, but an answer in which either is malformed is
  // refused as a whole.
  const { version, ready, paired, turnReady, relayReady, rooms, devices, pending, storeBytes } = answer;
  if (typeof version !== 'string' || !/^[0-9A-Za-z][0-9A-Za-z.+-]{0,63}$/.test(version)) return null;
  if (typeof ready !== 'boolean' || typeof paired !== 'boolean') return null;
  if (typeof turnReady !== 'boolean' || typeof relayReady !== 'boolean') return null;
  if (!isCount(rooms) || !isCount(devices) || !isCount(pending)) return null;
  // The size may be left out and then becomes null, while a size of 0 stays 0.
  if (storeBytes !== undefined && !isCount(storeBytes)) return null;
  return { version, ready, turnReady, relayReady, rooms, devices, storeBytes: storeBytes ?? null };
}

const isCount = (value: unknown): value is number => isWholeNumber(value) && value >= 0;
