import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../check.ts';
import { fromBase64url, fromUtf8 } from '../crypto/bytes.ts';
import { nowSeconds, pause, type Seconds } from '../flow/clock.ts';
import type { EventSigner } from '../nostr/event.ts';
import { PRIVATE_REQUEST } from '../nostr/signed-post.ts';
import { parseJson } from '../parse-json.ts';
import { PAIRING_FRAGMENT } from './link.ts';
import { isToken } from './node-event.ts';
import { checkNodeHostOrigin, readTurnPorts, type TurnPorts, unusualPorts } from './origin.ts';
import { NodeRequestError, sound } from './request-error.ts';
import { answerTo, mustBeAllowed, type NodeAnswer, type NodeRequestNeeds, nodeRequest } from './signed-request.ts';

/** The node that an account owns. */
export type NodePairing = {
  readonly v: 1;
  readonly origin: string;
  readonly serviceKey: string;
  readonly owner: string;
  /** Absent when they are the usual ones. */
  readonly turnPorts?: TurnPorts | undefined;
};

/** The link that a node shows to its future owner. */
export type NodePairingLink = { readonly origin: string; readonly code: string; readonly expiresAt: Seconds };

const LONGEST_FRAGMENT = 2048;
const LINK_SECONDS = 360;
const PROFILE = 'quendle-node/1';

/** The browser may ask the person whether the program may reach their own network, and refuses until they have answered. */
const QUESTION_MS = 30_000;
const AGAIN_MS = 1000;

/** The pairing in its normal form, or null. With an account, only that account's own. */
export function checkNodePairing(value: unknown, account?: string): NodePairing | null {
  if (!isRecord(value) || value.v !== 1) return null;
  const { origin, serviceKey, owner } = value;
  const turnPorts = readTurnPorts(value.turnPorts);
  if (!checkNodeHostOrigin(origin) || !isHexKey(serviceKey) || !isHexKey(owner) || !turnPorts) return null;
  if (owner === serviceKey || (account !== undefined && owner !== account)) return null;
  return { v: 1, origin, serviceKey, owner, turnPorts: unusualPorts(turnPorts) };
}

/** Reads the part of a link from the "#" on. Throws a `NodeRequestError`. */
export function parseNodePairingLink(fragment: string, now: Seconds): NodePairingLink {
  const isLink = fragment.startsWith(PAIRING_FRAGMENT) && fragment.length <= LONGEST_FRAGMENT;
  const fields = sound(isLink && readFields(fragment.slice(PAIRING_FRAGMENT.length)));
  const { v, node: origin, code, expiresAt } = fields;
  if (!checkNodeHostOrigin(origin)) throw new NodeRequestError('invalid');
  const isWhole = hasExactly(fields, ['v', 'node', 'code', 'expiresAt']) && v === 1 && isToken(code);
  if (!isWhole || !isWholeNumber(expiresAt) || !isOpen(expiresAt, now)) throw new NodeRequestError('expired');
  return { origin, code, expiresAt };
}

/** Makes the account the node's owner. The code is sent only after the node has identified itself. */
export async function claimNode(
  needs: NodeRequestNeeds,
  { origin, code, expiresAt }: NodePairingLink,
  account: EventSigner,
): Promise<NodePairing> {
  const info = await infoOf(needs, origin);
  const { host } = new URL(origin);
  const isNode =
    info.v === 1 &&
    info.profile === PROFILE &&
    info.origin === origin &&
    info.relay === `wss://${host}/events` &&
    info.calls === 'relay-only' &&
    info.files === 'off';
  const { serviceKey, turnPorts } = info;
  const pairing = sound(isNode && checkNodePairing({ v: 1, origin, serviceKey, owner: account.pubkey, turnPorts }));
  if (!isOpen(expiresAt, nowSeconds(needs.clock))) throw new NodeRequestError('expired');
  const { paired } = await nodeRequest(needs, origin, '/node/v1/claim', { code }, account);
  return sound(paired === true && pairing);
}

async function infoOf(needs: NodeRequestNeeds, origin: string): Promise<NodeAnswer> {
  const { clock, load } = needs;
  const url = `${sound(checkNodeHostOrigin(origin) && origin)}/node/v1/info`;
  const until = clock.steadyMs() + QUESTION_MS;
  for (;;) {
    mustBeAllowed(needs);
    try {
      return await answerTo(needs, (signal) => load(url, { ...PRIVATE_REQUEST, signal }));
    } catch (error) {
      const isUnheard = error instanceof NodeRequestError && error.status === 0;
      if (!isUnheard || clock.steadyMs() >= until) throw error;
    }
    await pause(clock, AGAIN_MS);
  }
}

const isOpen = (expiresAt: Seconds, now: Seconds) => expiresAt > now && expiresAt <= now + LINK_SECONDS;

function readFields(text: string): Readonly<Record<string, unknown>> | null {
  try {
    const fields = parseJson(fromUtf8(fromBase64url(text)));
    return isRecord(fields) ? fields : null;
  } catch {
    return null;
  }
}
