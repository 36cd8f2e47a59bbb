/*
 * Signs leaf bindings with the device's key, and asks the person when neither an approval nor a
 * journal entry covers the request. A request is parsed, looked at in one transaction, put to the
 * person if needed, then checked again and signed in a second transaction. The record may change
 * between the two, so the second one takes over only the scope, the answer and whether there was a
 * question. Replies are handed out under the request's text, and accepting one also verifies its
 * signature.
 */
import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { checkLeafBinding, leafBindingDigest, parseLeafBinding } from '../formats/leaf-binding.ts';
import { type AskConsent, isApproved, isConsented } from './consent.ts';
import { createPendingReplies } from './pending-replies.ts';
import { type VaultAccess, type VaultContext, withUsableDevice } from './record-access.ts';
import {
  decodeBody,
  entryFor,
  entryOf,
  LONGEST_SIGN_SECONDS,
  openEntries,
  outcomeOf,
  type ParsedRequest,
} from './sign-journal.ts';
import {
  isSameScope,
  MOST_APPROVED,
  type SigningScope,
  type SignJournalEntry,
  type TypedVaultRecord,
} from './vault-record.ts';
import { granted, refusalForFormatError, refused, type VaultResult } from './vault-result.ts';

/** The engine wants a leaf binding signed that names this device. */
export type LeafBindingSignRequest = {
  readonly v: 1;
  /** The engine's own name for what it is doing. */
  readonly operation: string;
  /** The binding without a signature, in base64. */
  readonly body: string;
  /**
   * In hex, and it must equal the digest computed from the body.
   */
  readonly digest: string;
  /** Whole seconds. */
  readonly expires_at: number;
};

export type LeafBindingSignature = {
  readonly v: 1;
  readonly operation: string;
  readonly digest: string;
  readonly device: string;
  readonly signature: string;
};

export interface LeafBindingSigning {
  /** Asks the person once for each home box. */
  signLeafBindingV1(
    context: VaultContext,
    request: LeafBindingSignRequest,
    ask: AskConsent,
  ): Promise<VaultResult<LeafBindingSignature>>;
  /** Whether this is what was signed for the request, and still counts. */
  acceptSignReply(request: LeafBindingSignRequest, reply: LeafBindingSignature): VaultResult<LeafBindingSignature>;
}

const REQUEST_FIELDS = ['v', 'operation', 'body', 'digest', 'expires_at'];
/** The longest body: that of the longest binding in base64. */
const LONGEST_BODY = 10_836;

export function createLeafBindingSigning(access: VaultAccess, now: () => number): LeafBindingSigning {
  const replies = createPendingReplies<LeafBindingSignature>(now);

  return {
    async signLeafBindingV1(context, given, ask) {
      const parsed = readRequest(given);
      if (!parsed.ok) return parsed;
      const request = parsed.value;

      const seen = await access.transact(
        context,
        withUsableDevice(now, (record, at) => {
          const checked = checkRequest(record, request, context, at);
          if (!checked.ok) return checked;
          const { scope } = checked.value;
          // A request with an entry needs no question even if it was denied: its outcome comes
          // from the journal.
          const isKnown = entryOf(record, request, context) !== undefined || isApproved(record.policy, scope);
          return granted({ scope, mustAsk: !isKnown });
        }),
      );
      if (!seen.ok) return seen;
      const { scope, mustAsk } = seen.value;
      // Without a question this is true on the strength of the first look alone, so a missing
      // approval has to be caught again below.
      const isAllowed = !mustAsk || (await isConsented(ask, scope));

      // the person may have taken their time: everything is looked at again
      const signed = await access.transact(
        context,
        withUsableDevice(now, async (record, at, turn) => {
          const checked = checkRequest(record, request, context, at);
          if (!checked.ok) return checked;
          const { validBefore } = checked.value;
          // An answer counts only for the scope that the person was shown.
          if (!isSameScope(checked.value.scope, scope)) return refused('stale');
          // The same operation may have been settled while the person was asked. The stored
          // outcome then wins over the answer just given.
          const known = entryOf(record, request, context);
          if (known) return answerFrom(known, { record, request, context, scope, validBefore });

          // Entries whose deadline has passed are dropped here and leave the record with the write
          // below. With 1024 still open there is no room.
          const journal = openEntries(record, at);
          if (!journal) return refused('busy');
          const { approved } = record.policy;
          const isNew = !isApproved(record.policy, scope);
          // The first look found an approval or an entry that has gone since, and nobody was
          // asked.
          if (isNew && !mustAsk) return refused('unauthorised');
          // Only a new approval needs room in the list; a denial goes through when it is full.
          if (isNew && isAllowed && approved.length >= MOST_APPROVED) return refused('busy');

          const entry = entryFor(request, context, scope.homeBox, record.device, isAllowed);
          const policy = isNew && isAllowed ? { ...record.policy, approved: [...approved, scope] } : record.policy;
          // The approval and the entry are stored in one write, and the signature leaves only
          // after it. The other way round, a failed write could let out a signature that the
          // journal knows nothing of.
          await turn.write({ ...record, policy, journal: [...journal, entry] });
          return entry.outcome.ok
            ? granted({ reply: replyOf(entry, entry.outcome.signature), validBefore })
            : refused('denied');
        }),
      );
      if (!signed.ok) return signed;
      const { reply, validBefore } = signed.value;
      return replies.handOut(reply, { context, request: request.text, validBefore, deadline: request.deadline });
    },

    acceptSignReply(given, reply) {
      const request = readRequest(given);
      if (!request.ok) return request;
      const accepted = replies.accept(reply, request.value.text);
      if (!accepted.ok) return accepted;
      // The signature may come from the journal, and reading a record checks only its form, so it
      // is verified here against the request's digest.
      const isSigned = verifyDigest(reply.signature, fromHex(request.value.digest), reply.device);
      return isSigned ? accepted : refused('unauthorised');
    },
  };
}

function readRequest(value: unknown): VaultResult<ParsedRequest> {
  if (!isRecord(value)) return refused('malformed');
  const { v, operation, body: text, digest, expires_at: deadline } = value;
  // Told apart before the fields are checked, so another version with other fields is unsupported
  // and not malformed. A missing v falls through and is malformed.
  if (v !== undefined && v !== 1) return refused('unsupported');
  if (!hasExactly(value, REQUEST_FIELDS) || !isHexKey(operation) || !isHexKey(digest)) return refused('malformed');
  if (!isWholeNumber(deadline) || deadline < 0) return refused('malformed');
  const body = decodeBody(text, LONGEST_BODY);
  if (!body) return refused('malformed');
  // The base64 text can stand for the bytes here, because decodeBody takes only one spelling of
  // them.
  const whole = JSON.stringify([v, operation, text, digest, deadline]);
  return granted({ operation, body, bodyHash: toHex(sha256(body)), digest, deadline, text: whole });
}

function checkRequest(
  { device, policy }: TypedVaultRecord,
  { body, digest, deadline }: ParsedRequest,
  { principal, persona }: VaultContext,
  at: number,
): VaultResult<{ readonly scope: SigningScope; readonly validBefore: number }> {
  // With the clock at 1000, deadlines from 1000 to 1600 pass.
  if (deadline < at) return refused('expired');
  if (deadline > at + LONGEST_SIGN_SECONDS || toHex(leafBindingDigest(body)) !== digest) return refused('malformed');
  try {
    const binding = parseLeafBinding(body);
    // Comes before checkLeafBinding, so a binding for another device is unauthorised even if it
    // has also run out.
    if (binding.device !== device.device) return refused('unauthorised');
    checkLeafBinding(binding, { now: at, identity: persona, revoked: policy.revoked });
    const { homeBox, expiresAt } = binding;
    const scope = { principal, persona, device: device.device, homeBox, method: 'signLeafBindingV1/1' } as const;
    return granted({ scope, validBefore: Math.min(device.credentialExpiresAt, expiresAt) });
  } catch (error) {
    return refused(refusalForFormatError(error));
  }
}

type Known = {
  readonly record: TypedVaultRecord;
  readonly request: ParsedRequest;
  readonly context: VaultContext;
  readonly scope: SigningScope;
  readonly validBefore: number;
};

function answerFrom(entry: SignJournalEntry, { record, request, context, scope, validBefore }: Known) {
  const known = outcomeOf(entry, request, context);
  if (!known.ok) return known;
  const { signature, homeBox } = known.value;
  // A signature in the journal is given again only while its scope is approved, so taking back the
  // permission also ends the stored ones.
  if (homeBox !== scope.homeBox || !isApproved(record.policy, scope)) return refused('unauthorised');
  return granted({ reply: replyOf(entry, signature), validBefore });
}

const replyOf = ({ operation, digest, handle }: SignJournalEntry, signature: string): LeafBindingSignature =>
  Object.freeze({ v: 1, operation, digest, device: handle, signature });
