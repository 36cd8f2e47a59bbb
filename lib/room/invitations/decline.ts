import { isHexKeyInAnyCase } from '../../check.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { type AnswerParts, type AskedRequest, openAnswer, sealAnswer } from './answer.ts';
import { type DelegationChain, notDelegated, readDelegationChain, verifyInvitationDelegation } from './delegation.ts';

export type DeclineParts = AnswerParts & {
  /** The id of the request. */
  readonly request: string;
  readonly delegation?: DelegationChain | undefined;
};

const VERSION = 3;

export function encodeInvitationDecline(parts: DeclineParts): NostrEvent {
  const { invitation, responderSk, now, delegation = [] } = parts;
  if (!isHexKeyInAnyCase(parts.requester) || !isHexKeyInAnyCase(parts.request)) {
    throw new Error('request and requester must be 32-byte hex');
  }
  if (verifyInvitationDelegation(invitation, delegation, now) !== publicKeyOf(responderSk)) throw notDelegated();
  const [requester, request] = [parts.requester.toLowerCase(), parts.request.toLowerCase()];
  return sealAnswer(
    { v: VERSION, decision: 'declined', request, delegation },
    { invitation, responderSk, requester, now },
  );
}

/** Whether this event is a valid no to the request. */
export function isInvitationDecline(event: NostrEvent, asked: AskedRequest): boolean {
  const body = openAnswer(event, asked);
  if (body?.v !== VERSION || body.decision !== 'declined' || 'secret' in body) return false;
  const chain = readDelegationChain(body.delegation);
  return chain !== null && verifyInvitationDelegation(asked.invitation, chain, asked.now) === event.pubkey;
}
