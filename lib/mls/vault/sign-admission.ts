/*
 * Proves a device's wish to join a group by signing an event over the digest of the request, at
 * most one answer per operation while its entry lives. Signing takes two vault transactions with
 * the person's decision between them: the first validates the request and builds the prompt, the
 * second validates again, settles the operation in a journal and reads the reply from that entry.
 * The journal lies in the vault, so a repeated request gets the earlier outcome, yes or no,
 * without another prompt. Replies are then registered by request text, against which
 * acceptAdmissionProofReply checks them.
 */
import { isHexKey, isWholeNumber } from '../../check.ts';
import { fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { parseJson } from '../../parse-json.ts';
import { KINDS } from '../../room/kinds.ts';
import { InvalidVaultError, type PersonaTransaction, type PersonaView } from '../custody/types.ts';
import { type AdmissionRequest, openAdmissionFragment, readAdmissionRequest } from '../formats/admission-request.ts';
import { hasShape, listOf, type Shape } from '../formats/shape.ts';
import { isConsented } from './consent.ts';
import { createPendingReplies } from './pending-replies.ts';
import { createRecordAccess, type VaultContext, type VaultNeeds, withUsableDevice } from './record-access.ts';
import type { DeviceCustody } from './vault-record.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

const METHOD = 'signMlsAdmissionProofV4/1';
const ROLE = 'engine-device';

/** This browser's device shall prove that it wants to be let into a group by an invitation link. */
export type AdmissionProofRequest = {
  readonly v: 4;
  readonly role: typeof ROLE;
  /** The fragment of the invitation link. */
  readonly fragment: string;
  /** What is asked for. */
  readonly core: string;
};

type AdmissionProof = {
  readonly v: 4;
  readonly role: typeof ROLE;
  readonly operation: string;
  /**
   * Digest of the core as readAdmissionRequest gives it. The signed event holds this and not the
   * core, and the journal compares it to tell a repeat from a changed request.
   */
  readonly coreDigest: string;
  readonly device: string;
  readonly credentialId: string;
  /** Whole seconds. */
  readonly deadline: number;
  /** The signed event, as its fields in a list. */
  readonly event: string;
};

/** What the person is shown. */
export type AdmissionPrompt = Omit<AdmissionProof, 'v' | 'event'> & {
  readonly method: typeof METHOD;
  readonly principal: string;
  readonly persona: string;
  readonly core: string;
};

type AskAdmission = (prompt: AdmissionPrompt) => Promise<'approve' | 'deny'>;

interface AdmissionSigning {
  /** Asks the person for each operation, and proves it once. */
  signMlsAdmissionProofV4(
    context: VaultContext,
    request: AdmissionProofRequest,
    ask: AskAdmission,
  ): Promise<VaultResult<AdmissionProof>>;
  /** Whether this is what was signed for the request, and still counts. */
  acceptAdmissionProofReply(request: AdmissionProofRequest, reply: AdmissionProof): VaultResult<AdmissionProof>;
}

/** What was asked about one operation, and how it ended. */
type Entry = Pick<AdmissionProof, 'operation' | 'coreDigest' | 'device' | 'credentialId' | 'deadline'> & {
  readonly principal: string;
  /**
   * Revision of the context in which the operation was settled. A context with another revision
   * gets a stale refusal instead of the stored event.
   */
  readonly revision: string;
  /** Null when the person said no. */
  readonly event: string | null;
};

/**
 * The whole journal is one vault record under this id. With another id the earlier entries would
 * no longer be found, and settled operations could be asked about and signed again.
 */
const JOURNAL_ID = toHex(utf8('quendle.admission-proof-journal.v1'));
/**
 * Limits both what readJournal accepts and when a new operation is refused as busy. The two belong
 * together: a journal written beyond what the reader takes would make later reads throw.
 */
const MOST_ENTRIES = 1024;
const LABEL = 'quendle/v4/mls-engine-device-proof';

const REQUEST: Shape = {
  v: (value) => value === 4,
  role: (value) => value === ROLE,
  fragment: (value) => typeof value === 'string',
  core: (value) => typeof value === 'string',
};
const ENTRY: Shape = {
  operation: isHexKey,
  coreDigest: isHexKey,
  device: isHexKey,
  credentialId: isHexKey,
  deadline: isWholeNumber,
  principal: (value) => typeof value === 'string',
  revision: (value) => typeof value === 'string',
  event: (value) => value === null || typeof value === 'string',
};
const isEntries = listOf(MOST_ENTRIES, (value) => hasShape(value, ENTRY));

/** Stands beside the vault, since only builds with private groups have it. */
export function createAdmissionSigning(needs: VaultNeeds): AdmissionSigning {
  const { now } = needs;
  const access = createRecordAccess(needs);
  const replies = createPendingReplies<AdmissionProof>(now);

  return {
    async signMlsAdmissionProofV4(context, given, ask) {
      if (!hasShape(given, REQUEST)) return refused('malformed');
      const { fragment, core } = given;

      // Nothing is written here. The prompt is built inside the transaction but shown after it, so
      // the vault is not held while the person thinks.
      const seen = await access.transact(
        context,
        withUsableDevice(now, async ({ device }, at, { view }) => {
          const request = requestFor(device, fragment, core, at);
          if (!request) return refused('malformed');
          const isKnown = (await readJournal(view)).some(({ operation }) => operation === request.operation);
          return granted({ prompt: promptFor(request, device, context, core), isKnown });
        }),
      );
      if (!seen.ok) return seen;
      const { prompt, isKnown } = seen.value;
      // A known operation is not asked about again. Then isAllowed is false, which does no harm
      // because the second transaction answers from the stored entry.
      const isAllowed = !isKnown && (await isConsented(ask, prompt));

      // the person may have taken their time: everything is looked at again
      const signed = await access.transact(
        context,
        withUsableDevice(now, async ({ device }, at, { view }) => {
          const request = requestFor(device, fragment, core, at);
          if (!request) return refused('malformed');
          // Expired entries make room: one with deadline T + 90 still counts at T + 89 and is
          // dropped at T + 90. The shorter list reaches the vault with the next new entry.
          const journal = (await readJournal(view)).filter(({ deadline }) => deadline > at);
          // Another call may have settled the same operation while this prompt was open. Its entry
          // then wins, whatever the person answered here.
          const known = journal.find(({ operation }) => operation === request.operation);
          // A full journal stops new operations only; known ones still get their stored outcome.
          // Dropping a live entry instead would let its operation be signed twice.
          if (!known && journal.length >= MOST_ENTRIES) return refused('busy');
          const entry = known ?? entryFor(request, device, context, isAllowed);
          // The entry is written before the proof is returned. If the write throws, no signature
          // leaves that the journal does not know of. A refusal is stored too, so that asking
          // again cannot turn it into a yes.
          if (!known) await writeJournal(view, [...journal, entry]);
          return proofOf(entry, promptFor(request, device, context, core), context);
        }),
      );
      if (!signed.ok) return signed;
      const { deadline } = signed.value;
      return replies.handOut(signed.value, { context, request: textOf(given), validBefore: deadline, deadline });
    },

    acceptAdmissionProofReply: (given, reply) =>
      hasShape(given, REQUEST) ? replies.accept(reply, textOf(given)) : refused('malformed'),
  };
}

/**
 * Built from a fixed list, so the order of the keys in the request object does not matter. Signing
 * and accepting must use the same text, or a genuine reply would not match. The version is left
 * out because REQUEST admits just one.
 */
const textOf = ({ role, fragment, core }: AdmissionProofRequest): string => JSON.stringify([role, fragment, core]);

/** Null unless it is this device that asks to come in, with the very word that its person has given for it. */
function requestFor(
  { persona, device, credential, credentialExpiresAt }: DeviceCustody,
  fragment: string,
  core: string,
  at: number,
): AdmissionRequest | null {
  const invitation = openAdmissionFragment(fragment);
  const request = invitation && readAdmissionRequest(core, invitation, at);
  // When the fragment or the core cannot be read, request is null and this first comparison fails,
  // so the later ones do not touch it. A request may last exactly as long as the credential, but
  // not a second longer.
  const isOwn =
    request?.persona === persona &&
    request.engineDevice === device &&
    JSON.stringify(request.credential) === listText(credential) &&
    request.validUntil <= credentialExpiresAt;
  return isOwn ? request : null;
}

/**
 * Fixes the field order for two uses: comparing the credential with the one in the core, and
 * storing the signed event. Whoever reads the event must take the fields in this order.
 */
const listText = ({ id, pubkey, created_at, kind, tags, content, sig }: NostrEvent): string =>
  JSON.stringify([id, pubkey, created_at, kind, tags, content, sig]);

function promptFor(
  { operation, digest: coreDigest, deadline }: AdmissionRequest,
  { persona, device, credentialId }: DeviceCustody,
  { principal }: VaultContext,
  core: string,
): AdmissionPrompt {
  return {
    method: METHOD,
    principal,
    persona,
    device,
    credentialId,
    role: ROLE,
    operation,
    coreDigest,
    deadline,
    core,
  };
}

function entryFor(
  { operation, digest: coreDigest, createdAt, deadline }: AdmissionRequest,
  { device, credentialId, secretKey }: DeviceCustody,
  { principal, revision }: VaultContext,
  isAllowed: boolean,
): Entry {
  // The date comes from the request and not from the clock, so the event says when the request was
  // made, however long the person took to answer.
  const proof = {
    kind: KINDS.INVITATION_REQUEST,
    created_at: createdAt,
    tags: [['t', LABEL]],
    content: JSON.stringify([4, coreDigest]),
  };
  const event = isAllowed ? listText(signEvent(proof, secretKey)) : null;
  return { operation, coreDigest, device, credentialId, deadline, principal, revision, event };
}

function proofOf(entry: Entry, prompt: AdmissionPrompt, context: VaultContext): VaultResult<AdmissionProof> {
  const { operation, coreDigest, device, credentialId, deadline, event } = entry;
  // The operation alone does not prove a repeat. If principal, core, device or credential differ,
  // the stored signature belongs to something else and must not be handed out.
  const isSame =
    entry.principal === context.principal &&
    coreDigest === prompt.coreDigest &&
    device === prompt.device &&
    credentialId === prompt.credentialId;
  if (!isSame) return refused('replay');
  // Checked after the replay test and before the denial: a changed request for a refused operation
  // gives replay, and an old refusal seen under a new revision gives stale.
  if (entry.revision !== context.revision) return refused('stale');
  if (event === null) return refused('denied');
  return granted(Object.freeze({ v: 4, role: ROLE, operation, coreDigest, device, credentialId, deadline, event }));
}

async function readJournal(view: PersonaView): Promise<readonly Entry[]> {
  const bytes = await view.readVault(JOURNAL_ID);
  if (!bytes) return [];
  const entries = parseJson(fromUtf8(bytes));
  // A missing journal counts as empty, but an unreadable one throws. Treating it as empty would
  // forget the answers, and the next write would replace them.
  if (!isEntries(entries)) throw new InvalidVaultError('The admission proof journal is unsupported or damaged.');
  return entries as readonly Entry[];
}

async function writeJournal(turn: PersonaTransaction, entries: readonly Entry[]): Promise<void> {
  const bytes = utf8(JSON.stringify(entries));
  try {
    // The await must stay inside the try, or the finally block would run while the write is still
    // pending.
    await turn.putVault(JOURNAL_ID, bytes);
  } finally {
    wipe(bytes);
  }
}
