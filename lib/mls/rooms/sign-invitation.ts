/*
 * Signs invitations to this device's groups, asking the person once for each operation. A request
 * is parsed strictly and then compared with the vault record and the stored room, in one
 * transaction before the prompt and again in another after it. The answer goes into the record's
 * journal, so a repeated operation gets the same outcome without a new prompt. Replies are handed
 * out bound to their request, and a caller has to pass them back through `accept` or `check`
 * before relying on them. Both versions share this path and differ in method, digest, body format
 * and the groups they fit.
 */
import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import type { PersonaView } from '../custody/types.ts';
import {
  adminInvitationAuthorizationDigest,
  type InvitationContext,
  invitationAuthorizationDigest,
  openAdminInvitationAuthorization,
  openInvitationAuthorization,
} from '../formats/invitation-context.ts';
import { isConsented } from '../vault/consent.ts';
import { createPendingReplies } from '../vault/pending-replies.ts';
import {
  createRecordAccess,
  type VaultContext,
  type VaultNeeds,
  withRecord,
  withUsableDevice,
} from '../vault/record-access.ts';
import {
  decodeBody,
  entryFor,
  entryOf,
  LONGEST_SIGN_SECONDS,
  openEntries,
  outcomeOf,
  type ParsedRequest,
} from '../vault/sign-journal.ts';
import type { TypedVaultRecord } from '../vault/vault-record.ts';
import { granted, refused, type VaultResult } from '../vault/vault-result.ts';
import { readMlsRoom } from './room-list.ts';
import type { MlsRoomRecord } from './room-record.ts';

type Method = 'signInvitationV1/1' | 'signAdminInvitationV2/1';

/** The engine wants an invitation signed that this device issues for one of its groups. */
export type InvitationSignRequest = {
  readonly v: 1;
  readonly method: Method;
  readonly session: string;
  /** The engine's own name for what it is doing. */
  readonly operation: string;
  /** The invitation without a signature, in base64. */
  readonly body: string;
  /**
   * Lower down this is compared with the version's own digest of the decoded body; any difference
   * makes the request malformed.
   */
  readonly digest: string;
  /** Whole seconds. */
  readonly expires_at: number;
};

export type InvitationSignature = {
  readonly v: 1;
  readonly method: Method;
  readonly operation: string;
  readonly digest: string;
  readonly device: string;
  /**
   * Made over `digest` and verified with `device` as the key.
   */
  readonly signature: string;
};

/** What the person is shown. */
export type InvitationPrompt = {
  readonly method: Method;
  readonly principal: string;
  readonly persona: string;
  readonly device: string;
  readonly homeBox: string;
  /**
   * Read out of the very body that gets signed, so the person is shown what the signature will
   * cover.
   */
  readonly context: InvitationContext;
};

export type AskInvitation = (prompt: InvitationPrompt) => Promise<'approve' | 'deny'>;

type Signing = {
  /** Asks the person for each invitation. */
  sign(
    context: VaultContext,
    request: InvitationSignRequest,
    ask: AskInvitation,
  ): Promise<VaultResult<InvitationSignature>>;
  /** Whether this is what was signed for the request, and still counts. */
  accept(request: InvitationSignRequest, reply: InvitationSignature): VaultResult<InvitationSignature>;
  /** The same for a caller that holds a turn of the persona, and whether the group is still as the invitation says. */
  check(
    view: PersonaView,
    context: VaultContext,
    request: InvitationSignRequest,
    reply: InvitationSignature,
  ): Promise<VaultResult<InvitationSignature>>;
};

/** Version 1 is for groups in which every member may invite, version 2 for those with named admins. */
export type InvitationSigning = {
  readonly signInvitationV1: Signing['sign'];
  readonly acceptInvitationReply: Signing['accept'];
  readonly checkInvitationReply: Signing['check'];
  readonly signAdminInvitationV2: Signing['sign'];
  readonly acceptAdminInvitationReply: Signing['accept'];
  readonly checkAdminInvitationReply: Signing['check'];
};

type Version = {
  readonly method: Method;
  readonly digestOf: typeof invitationAuthorizationDigest;
  readonly open: typeof openInvitationAuthorization;
  isFor(room: MlsRoomRecord, context: InvitationContext): boolean;
};

const MEMBERS: Version = {
  method: 'signInvitationV1/1',
  digestOf: invitationAuthorizationDigest,
  open: openInvitationAuthorization,
  // Refuses only the groups with named admins; whether the invitation is for this very group is
  // compared in `checkRequest`.
  isFor: ({ profile }) => profile !== 'InvitationAdmins2',
};

const ADMINS: Version = {
  method: 'signAdminInvitationV2/1',
  digestOf: adminInvitationAuthorizationDigest,
  open: openAdminInvitationAuthorization,
  // The commitment in the invitation has to equal the one stored with the room, so an invitation
  // made under another commitment no longer fits.
  isFor: ({ profile, invitation }, { adminSetCommitment }) =>
    profile === 'InvitationAdmins2' && adminSetCommitment === invitation?.adminSetCommitment,
};

const REQUEST_FIELDS = ['v', 'method', 'session', 'operation', 'body', 'digest', 'expires_at'];
const LONGEST_BODY = 16_384;

type ParsedInvitation = ParsedRequest & { readonly session: string };

/** No part of the vault, since only builds with private groups have invitations. */
export function createInvitationSigning(needs: VaultNeeds): InvitationSigning {
  // Each version gets its own pending replies, so a reply from one is not accepted by the other.
  // The journal lies in the vault record and is common to both.
  const members = createSigning(needs, MEMBERS);
  const admins = createSigning(needs, ADMINS);
  return {
    signInvitationV1: members.sign,
    acceptInvitationReply: members.accept,
    checkInvitationReply: members.check,
    signAdminInvitationV2: admins.sign,
    acceptAdminInvitationReply: admins.accept,
    checkAdminInvitationReply: admins.check,
  };
}

function createSigning(needs: VaultNeeds, version: Version): Signing {
  const { now } = needs;
  const { method } = version;
  const access = createRecordAccess(needs);
  // Filled by `sign` and consulted by `accept`, and through it by `check`.
  const replies = createPendingReplies<InvitationSignature>(now);

  // Parses the request anew to get the same text that `sign` registered, so a change to any field
  // breaks the match. The signature is verified as well, against the device named in the reply.
  function accept(given: InvitationSignRequest, reply: InvitationSignature): VaultResult<InvitationSignature> {
    const request = readRequest(given, method);
    if (!request) return refused('malformed');
    const accepted = replies.accept(reply, request.text);
    if (!accepted.ok) return accepted;
    const isSigned = verifyDigest(reply.signature, fromHex(request.digest), reply.device);
    return isSigned ? accepted : refused('unauthorised');
  }

  return {
    accept,

    async check(view, context, given, reply) {
      const accepted = accept(given, reply);
      const request = readRequest(given, method);
      // The request is null only when `accept` has already refused it as malformed; naming it here
      // also tells the compiler so.
      if (!accepted.ok || !request) return accepted;
      // Only reads, so it needs no access to write and is given null in its place.
      const check = withUsableDevice<null, unknown>(now, (record, at) =>
        checkRequest(version, record, request, context, at, view),
      );
      const checked = await withRecord(view, context.persona, (record) => check(record, null));
      // The reply was accepted just before, so a mismatch here means that the device or the group
      // is no longer as the invitation says. Other refusals, such as `expired`, pass through
      // unchanged.
      if (!checked.ok) return refused(checked.refusal === 'unauthorised' ? 'stale' : checked.refusal);
      // Accepted a second time because reading the record and the room takes time, in which the
      // reply may have run out.
      return accept(given, reply);
    },

    async sign(context, given, ask) {
      const request = readRequest(given, method);
      if (!request) return refused('malformed');

      // The first transaction only looks and prepares the prompt. It ends before the person is
      // asked, so no transaction stays open while they think.
      const seen = await access.transact(
        context,
        withUsableDevice(now, async (record, at, { view }) => {
          const checked = await checkRequest(version, record, request, context, at, view);
          if (!checked.ok) return checked;
          const { prompt } = checked.value;
          return granted({ prompt, isKnown: entryOf(record, request, context) !== undefined });
        }),
      );
      if (!seen.ok) return seen;
      const { prompt, isKnown } = seen.value;
      // A known operation is not asked about again. Its `isAllowed` is false, but the entry found
      // in the journal decides, not this value.
      const isAllowed = !isKnown && (await isConsented(ask, prompt));

      // the person may have taken their time: everything is looked at again
      const signed = await access.transact(
        context,
        withUsableDevice(now, async (record, at, { view, write }) => {
          const checked = await checkRequest(version, record, request, context, at, view);
          if (!checked.ok) return checked;
          const journal = openEntries(record, at);
          if (!journal) return refused('busy');
          // Looked up again, since another call with the same operation may have written its entry
          // during the prompt. The entry already stored then wins over the answer just given.
          const known = entryOf(record, request, context);
          // A denial becomes an entry too, so a repeat is refused as `denied` without asking.
          const entry = known ?? entryFor(request, context, prompt.homeBox, record.device, isAllowed);
          // The entry is written before any reply is made, so no signature leaves without its
          // record.
          if (!known) await write({ ...record, journal: [...journal, entry] });
          // Also compares the entry with the request: the same operation with another body ends
          // here as `replay`.
          const outcome = outcomeOf(entry, request, context);
          if (!outcome.ok) return outcome;
          const { operation, digest } = request;
          const { signature } = outcome.value;
          // Frozen, because a reply is recognised later as this object and must not change after
          // it is handed out.
          const reply = Object.freeze({ v: 1, method, operation, digest, device: entry.handle, signature });
          return granted({ reply, validBefore: checked.value.validBefore });
        }),
      );
      if (!signed.ok) return signed;
      const { reply, validBefore } = signed.value;
      return replies.handOut(reply, { context, request: request.text, validBefore, deadline: request.deadline });
    },
  };
}

/**
 * Null for anything but the exact set of fields, the expected method and a body that can be
 * decoded. Nothing is read from the vault up to here.
 */
function readRequest(value: unknown, expected: Method): ParsedInvitation | null {
  if (!isRecord(value) || !hasExactly(value, REQUEST_FIELDS)) return null;
  const { v, method, session, operation, body: text, digest, expires_at: deadline } = value;
  if (v !== 1 || method !== expected || !isHexKey(session) || !isHexKey(operation) || !isHexKey(digest)) return null;
  if (!isWholeNumber(deadline) || deadline < 0) return null;
  const body = decodeBody(text, LONGEST_BODY);
  if (!body) return null;
  // An array in fixed order, so two requests with equal values give the same text even when their
  // fields were set in a different order.
  const whole = JSON.stringify([v, method, session, operation, text, digest, deadline]);
  return { session, operation, body, bodyHash: toHex(sha256(body)), digest, deadline, text: whole };
}

/** The invitation has to be this device's, and for the group as it is stored here. */
async function checkRequest(
  { method, digestOf, open, isFor }: Version,
  { device: { device }, policy }: TypedVaultRecord,
  { session, body, digest, deadline }: ParsedInvitation,
  { principal, persona }: VaultContext,
  at: number,
  view: PersonaView,
): Promise<VaultResult<{ readonly prompt: InvitationPrompt; readonly validBefore: number }>> {
  // The deadline second itself still counts: at 1000, a deadline of 1000 passes and 999 has
  // expired.
  if (deadline < at) return refused('expired');
  const isWhole = deadline <= at + LONGEST_SIGN_SECONDS && toHex(digestOf(body)) === digest;
  if (!isWhole) return refused('malformed');
  // The async wrapper turns an error thrown by `open` into a rejection, so that the one `catch`
  // covers it as well as a room that cannot be read. Both end as `malformed`.
  const read = await Promise.all([
    (async () => open(body, { inviter: persona, now: at, revoked: policy.revoked }))(),
    readMlsRoom(view, session),
  ]).catch(() => null);
  if (!read) return refused('malformed');

  const [{ context, binding, credential }, room] = read;
  const { homeBox } = room.binding;
  // The vault record, the credential, the invitation and the stored room all have to name the same
  // device, and the invitation has to agree with the room on key, home, installation and group. A
  // room without an invitation has no group id to match.
  const isOwn =
    credential.device === device &&
    context.inviterDevice === device &&
    room.binding.device === device &&
    context.inviterRz === room.binding.rendezvousKey &&
    context.groupHome === homeBox &&
    context.groupInstallation === room.binding.installation &&
    context.groupId === room.invitation?.groupId &&
    isFor(room, context);
  if (!isOwn) return refused('unauthorised');
  // The earliest of the three expiries limits the reply: with 500, 300 and 400 it counts until
  // 300.
  return granted({
    prompt: { method, principal, persona, device, homeBox, context },
    validBefore: Math.min(binding.expiresAt, credential.expiresAt, context.expiresAt),
  });
}
