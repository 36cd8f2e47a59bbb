import { isWholeNumber } from '../check.ts';
import { fromHex } from '../crypto/bytes.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { type CallAccess, type NodePairing, readCallAccess } from './call-access.ts';
import { roomScope } from './node-keys.ts';
import type { AskNode } from './node-request.ts';
import { WirrelRequestError } from './request-error.ts';
import { LONGEST_ACCESS_SECONDS } from './turn-login.ts';

export type DeviceChange = {
  readonly add: readonly string[];
  readonly remove: readonly string[];
  /** From now on the node refuses devices that are not listed, unless a listed device vouches for them. */
  readonly seal: boolean;
};

const WRONG_ANSWER = 'Invalid Wirrel answer.';

/** Gets access to the person's own node for all members of a room. */
export async function requestWirrelGrant(
  { ask, clock }: { readonly ask: AskNode; readonly clock: Clock },
  pairing: NodePairing,
  roomId: string,
): Promise<CallAccess> {
  const body = { pairing: pairing.id, scope: roomScope(pairing.secretKey, roomId) };
  const access = readCallAccess(await ask(pairing.endpoint, '/v1/grants', body, fromHex(pairing.secretKey)));
  const left = access ? access.expiresAt - nowSeconds(clock) : 0;
  if (access?.endpoint !== pairing.endpoint || left <= 0 || left > LONGEST_ACCESS_SECONDS) {
    throw new Error('Invalid Wirrel call access');
  }
  return access;
}

export async function removeWirrelGrant(ask: AskNode, pairing: NodePairing, { token }: CallAccess): Promise<void> {
  const body = { pairing: pairing.id, grant: token };
  const { removed } = await ask(pairing.endpoint, '/v1/grants/remove', body, fromHex(pairing.secretKey));
  if (removed !== true) throw new WirrelRequestError(0, WRONG_ANSWER);
}

/** Tells the node which devices are in the room. `revision` is higher each time. */
export async function updateWirrelGrantDevices(
  ask: AskNode,
  pairing: NodePairing,
  { token }: CallAccess,
  { add, remove, seal }: DeviceChange,
  revision: number,
): Promise<{ readonly sealed: boolean; readonly devices: number }> {
  const body = { v: 1, pairing: pairing.id, grant: token, add, remove, ...(seal && { seal }), revision };
  const answer = await ask(pairing.endpoint, '/v1/grants/devices', body, fromHex(pairing.secretKey));
  const { sealed, enforced, devices } = answer;
  const isSound = answer.v === 1 && typeof sealed === 'boolean' && typeof enforced === 'boolean' && isCount(devices);
  if (!isSound) throw new WirrelRequestError(0, WRONG_ANSWER);
  return { sealed, devices };
}

/** Vouches for another device of the room at a node that knows this device. */
export async function vouchWirrelKey(
  ask: AskNode,
  access: CallAccess,
  deviceSecret: Uint8Array,
  key: string,
): Promise<void> {
  const answer = await ask(
    access.endpoint,
    '/v1/grants/vouch',
    { v: 1, grant: access.token, add: [key] },
    deviceSecret,
  );
  if (answer.v !== 1 || !isCount(answer.added)) throw new WirrelRequestError(0, WRONG_ANSWER);
}

const isCount = (value: unknown): value is number => isWholeNumber(value) && value >= 0;
