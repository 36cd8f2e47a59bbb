/*
 * Signs a relay authentication event with the device's key, so that a home server can tell which
 * device leaves a request in a keeper's inbox. A request is parsed together with the permission it
 * carries, checked against the vault record, put to the person, and checked against the record
 * again before the key is used. The reply is handed out under the text of its request, and
 * accepting one rebuilds that text from the request given.
 */
import { isHexKey, isWholeNumber } from '../../check.ts';
import { fromHex } from '../../crypto/bytes.ts';
import { boxEventsUrl } from '../../device-link/card.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import {
  isPermissionOpen,
  type KeeperInboxPermission,
  parseKeeperInboxPermission,
} from '../formats/inbox-permission.ts';
import { hasShape, type Shape } from '../formats/shape.ts';
import { isConsented } from './consent.ts';
import { createPendingReplies } from './pending-replies.ts';
import { createRecordAccess, type VaultContext, type VaultNeeds, withUsableDevice } from './record-access.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

/** A keeper's home server wants to know which device it is that leaves a request there. */
export type KeeperInboxAuthRequest = {
  readonly v: 1;
  /** The key of the home server. */
  readonly box: string;
  readonly keeper: string;
  /** The keeper's word that the device may. */
  readonly permission: NostrEvent;
  /** What the server wants to see signed. */
  readonly challenge: string;
  /** Whole seconds: two minutes after the question came. */
  readonly expires_at: number;
};

type KeeperInboxAuthorization = { readonly v: 1; readonly device: string; readonly event: NostrEvent };

/** What the person is shown. */
export type InboxPrompt = {
  readonly purpose: 'keeper-inbox-deposit-auth';
  readonly principal: string;
  readonly persona: string;
  readonly device: string;
  readonly box: string;
  readonly keeper: string;
  readonly permissionId: string;
  readonly grant: string;
  readonly destination: string;
  readonly deadline: number;
};

export interface InboxSigning {
  /** Asks the person each time. */
  signKeeperInboxAuthV1(
    context: VaultContext,
    request: KeeperInboxAuthRequest,
    ask: (prompt: InboxPrompt) => Promise<'approve' | 'deny'>,
  ): Promise<VaultResult<KeeperInboxAuthorization>>;
  /** Whether this is what was signed for the request, and still counts. */
  acceptKeeperInboxAuthReply(
    request: KeeperInboxAuthRequest,
    reply: KeeperInboxAuthorization,
  ): VaultResult<KeeperInboxAuthorization>;
}

export const INBOX_AUTH_SECONDS = 120;
/**
 * The event kind that Nostr relays expect for client authentication.
 */
const RELAY_AUTHENTICATION = 22_242;

const REQUEST: Shape = {
  v: (value) => value === 1,
  box: isHexKey,
  keeper: isHexKey,
  // Anything passes here: readRequest has the permission parsed and turns a failure into null.
  permission: () => true,
  challenge: isHexKey,
  // The lower bound keeps created_at from going below zero: an expires_at of 120 gives 0.
  expires_at: (value) => isWholeNumber(value) && value >= INBOX_AUTH_SECONDS,
};

type Parsed = KeeperInboxAuthRequest & { readonly allowed: KeeperInboxPermission };

/** Stands beside the vault, since only builds with private groups have it. */
export function createInboxSigning(needs: VaultNeeds): InboxSigning {
  const { now } = needs;
  const access = createRecordAccess(needs);
  const replies = createPendingReplies<KeeperInboxAuthorization>(now);

  return {
    async signKeeperInboxAuthV1(context, given, ask) {
      const request = readRequest(given);
      if (!request) return refused('malformed');
      const { box, keeper, allowed, expires_at: deadline } = request;

      // Both looks at the record go through the same checks, and the step gets the secret key only
      // after they have held.
      const read = <T>(step: (secretKey: Uint8Array, validBefore: number) => T) =>
        access.readConfirmed(
          context,
          withUsableDevice(now, ({ device: { device, secretKey, credentialExpiresAt } }, at) => {
            // With the clock at 1000, deadlines from 1001 to 1120 pass; 1000 has run out and 1121
            // lies too far ahead, and both are refused as expired.
            const isOpen = isPermissionOpen(allowed, at) && deadline > at && deadline <= at + INBOX_AUTH_SECONDS;
            if (!isOpen) return refused('expired');
            if (device !== allowed.device) return refused('unauthorised');
            return granted(step(secretKey, Math.min(credentialExpiresAt, allowed.expiration)));
          }),
        );

      // This look signs nothing. It spares the person a question about a request that would be
      // refused anyway.
      const seen = await read(() => undefined);
      if (!seen.ok) return seen;
      const { principal, persona } = context;
      const destination = boxEventsUrl(fromHex(box));
      const isAllowed = await isConsented(ask, {
        purpose: 'keeper-inbox-deposit-auth',
        principal,
        persona,
        device: allowed.device,
        box,
        keeper,
        permissionId: allowed.event.id,
        grant: allowed.grant,
        destination,
        deadline,
      });
      // A context that ended during the question is reported as stale even if the person said no.
      if (!context.current()) return refused('stale');
      if (!isAllowed) return refused('denied');

      // The checks run against the time after the answer: with a deadline of 1120, an approval
      // that comes at 1120 is refused as expired.
      const signed = await read((secretKey, validBefore) => {
        const tags = [
          ['relay', destination],
          ['challenge', request.challenge],
        ];
        // dated at the time of the question: the server waits for an answer to that one
        const created_at = deadline - INBOX_AUTH_SECONDS;
        const event = signEvent({ kind: RELAY_AUTHENTICATION, created_at, tags, content: '' }, secretKey);
        const reply: KeeperInboxAuthorization = Object.freeze({ v: 1, device: allowed.device, event });
        return { reply, validBefore };
      });
      if (!signed.ok) return signed;
      const { reply, validBefore } = signed.value;
      return replies.handOut(reply, { context, request: textOf(request), validBefore, deadline });
    },

    acceptKeeperInboxAuthReply(given, reply) {
      const request = readRequest(given);
      return request ? replies.accept(reply, textOf(request)) : refused('malformed');
    },
  };
}

function readRequest(value: unknown): Parsed | null {
  if (!hasShape(value, REQUEST)) return null;
  const { v, box, keeper, permission, challenge, expires_at } = value as KeeperInboxAuthRequest;
  try {
    const allowed = parseKeeperInboxPermission(permission);
    // The request names the box and the keeper beside the permission, so they must agree with it.
    // Otherwise the person could be shown a keeper other than the one who gave the word.
    if (allowed.node !== box || allowed.keeper !== keeper) return null;
    return { v, box, keeper, permission: allowed.event, challenge, expires_at, allowed };
  } catch {
    return null;
  }
}

/**
 * The fields stand in a fixed order, so a request that lists its own in another order yields the
 * same text. The parsed permission is left out, as it only repeats what the event says.
 */
const textOf = ({ v, box, keeper, permission, challenge, expires_at }: Parsed): string =>
  JSON.stringify([v, box, keeper, permission, challenge, expires_at]);
