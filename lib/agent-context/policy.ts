/*
 * Defines policies, records and snapshots, and checks signed events of these kinds before other
 * code uses their contents. The checks are nested: a snapshot checks its policy and then each
 * record, and a record checks the policy that it carries. Each step verifies signature and form,
 * and then whether the author had the write role at the time of signing. `roleIn` and `holds`
 * answer the same question for any given time, so callers can use them for present access. The
 * checker keeps no state except its memory of signatures.
 */
import { isHexKey, isPositiveInteger, isRecord, isWholeNumber } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type EventCheck, signatureMemory } from '../nostr/event-verifier.ts';
import { type AgentOwnerAttestation, readAgentOwner, weighOwnership } from '../room/wire/agent-owner.ts';
import { isContextText, readContextEvent } from './context-event.ts';

/*
 * A collection is a chain of signed snapshots. Each has the owner's policy, which says who may read and write, and all records.
 * Each record has the policy under which its author wrote it:
 *
 *   snapshot 3 ── policy, epoch 2 (Robin may write)
 *              ├─ record "The beans go south", by the owner, under epoch 1
 *              └─ record "Rain broke the fence", by Robin, under epoch 2
 */

export type ContextScope = 'personal' | 'kin' | 'kith';
/**
 * Any role allows reading; `write` allows changes as well.
 */
export type ContextRole = 'read' | 'write';

export type ContextGrant = {
  readonly subject: string;
  readonly role: ContextRole;
  /**
   * The first second without access: a grant until 100 holds at 99 and has ended at 100.
   */
  readonly expiresAt: Seconds;
  /** The person for whom the subject acts, if it is a program. The grant is valid as long as this is proven. */
  readonly agent?: AgentOwnerAttestation;
};

export type ContextPolicy = {
  readonly v: 1;
  readonly collection: string;
  /**
   * The key that signed the policy. It has the write role without a grant and may not appear among
   * the subjects.
   */
  readonly owner: string;
  readonly title: string;
  readonly scope: ContextScope;
  /**
   * Absent for personal collections, which are refused if they name a room.
   */
  readonly room?: string;
  /** Rises with every change of the grants. */
  readonly epoch: number;
  readonly grants: readonly ContextGrant[];
};

export const RECORD_KINDS = ['fact', 'decision', 'task', 'blocker', 'question', 'evidence'] as const;
export type RecordKind = (typeof RECORD_KINDS)[number];

export type ContextRecord = {
  readonly v: 1;
  readonly collection: string;
  /**
   * The complete signed event and not just its id, so the author's right to write can be checked
   * after the collection has moved on to a newer policy.
   */
  readonly policy: NostrEvent;
  readonly kind: RecordKind;
  readonly text: string;
  readonly source: string;
  readonly observedAt: Seconds;
  /** The record that this one corrects. */
  readonly supersedes?: string;
  /**
   * Chosen by the writer and separate from the event id. It is unique within a snapshot, and
   * `supersedes` refers to it.
   */
  readonly id: string;
};

export type ContextSnapshot = {
  readonly v: 1;
  readonly collection: string;
  readonly policy: NostrEvent;
  readonly revision: number;
  /**
   * Null only in revision 1; otherwise the same as the last ancestor.
   */
  readonly parent: string | null;
  /** All earlier snapshots, the oldest first. */
  readonly ancestors: readonly string[];
  /**
   * The order matters, because a correction must come after the record that it corrects.
   */
  readonly records: readonly NostrEvent[];
};

/**
 * The event as it was signed, with a body rebuilt from the checked fields, so unknown fields do
 * not get into `body`.
 */
export type CheckedPolicy = { readonly event: NostrEvent; readonly body: ContextPolicy };
/**
 * `policy` is the one under which the record was written, which may be older than the collection's
 * present policy.
 */
type CheckedRecord = {
  readonly event: NostrEvent;
  readonly body: ContextRecord;
  readonly policy: ContextPolicy;
};
export type CheckedSnapshot = {
  readonly event: NostrEvent;
  readonly body: ContextSnapshot;
  readonly policy: CheckedPolicy;
  readonly records: readonly CheckedRecord[];
};

/**
 * Typed as unknown so that `includes` accepts unchecked input, while `satisfies` still lets the
 * compiler refuse a wrong entry.
 */
const SCOPES: readonly unknown[] = ['personal', 'kin', 'kith'] satisfies ContextScope[];
const ROLES: readonly unknown[] = ['read', 'write'] satisfies ContextRole[];
export const LONGEST_TITLE = 120;
export const LONGEST_RECORD = 4000;
export const LONGEST_SOURCE = 1000;
const MOST_GRANTS = 32;
/**
 * Corrected records count too, since they stay in the snapshot.
 */
const MOST_RECORDS = 128;
/**
 * Limits a collection to 256 revisions, because revision 256 has 255 ancestors.
 */
const MOST_ANCESTORS = 255;
/** Enough for two full collections. Every record has its policy, and most have the same one. */
const REMEMBERED_SIGNATURES = 512;

/** Each function returns the contents of an event, or throws the sentence that says why it is invalid. */
export type PolicyChecker = {
  policy(event: unknown): CheckedPolicy;
  record(event: unknown, owner: string, collection: string): CheckedRecord;
  snapshot(event: unknown): CheckedSnapshot;
};

/** The role of a person at a given time. */
export function roleIn({ owner, grants }: ContextPolicy, pubkey: string, now: Seconds): ContextRole | null {
  // Comes before the grants, so the owner's role does not expire.
  if (pubkey === owner) return 'write';
  // The first match is enough, because `readGrants` refuses a subject that appears twice.
  const grant = grants.find(({ subject }) => subject === pubkey);
  return grant && holds(grant, now) ? grant.role : null;
}

/** A program's access also ends when its owner's attestation does. */
export const holds = ({ subject, expiresAt, agent }: ContextGrant, now: Seconds): boolean =>
  expiresAt > now && (!agent || weighOwnership(agent, subject, now) === 'proof');

/**
 * The default memory belongs to this one checker, so a policy that many records repeat need not be
 * verified anew each time.
 */
export function createContextPolicy(verify: EventCheck = signatureMemory(REMEMBERED_SIGNATURES)): PolicyChecker {
  function policy(value: unknown): CheckedPolicy {
    const { event, body } = readContextEvent(value, 'policy', verify);
    const { v, collection, owner, title, scope, room, epoch } = body;
    // The owner must be the signer, so nobody else can issue a policy in the owner's name.
    if (v !== 1 || !isHexKey(collection) || owner !== event.pubkey || !isContextText(title, LONGEST_TITLE)) {
      throw new Error('Invalid context policy.');
    }
    if (!SCOPES.includes(scope) || !isPositiveInteger(epoch)) throw new Error('Invalid context scope or epoch.');
    if (room !== undefined && !isHexKey(room)) throw new Error('Invalid context room.');
    if (scope === 'personal' && room) throw new Error('Personal context cannot belong to a room.');
    const grants = readGrants(body.grants, event);
    // A grant without `agent` has no principal, so it fails here as well: a personal collection
    // cannot be shared with another person.
    if (scope === 'personal' && grants.some(({ agent }) => agent?.principal !== owner)) {
      throw new Error('Personal context can only grant access to its owner’s agents.');
    }
    const inRoom = room && { room };
    return {
      event,
      body: { v, collection, owner: event.pubkey, title, scope: scope as ContextScope, ...inRoom, epoch, grants },
    };
  }

  // The caller gives the owner and collection that it expects. Both the record and the policy
  // inside it must agree, so a valid record cannot be moved into another collection.
  function record(value: unknown, owner: string, collection: string): CheckedRecord {
    const { event, body } = readContextEvent(value, 'record', verify);
    const written = policy(body.policy);
    if (event.created_at < written.event.created_at) throw new Error('Record predates its grant.');
    const isOfCollection = [body.collection, written.body.collection].every((each) => each === collection);
    if (body.v !== 1 || !isOfCollection || written.body.owner !== owner) {
      throw new Error('Record belongs to another collection.');
    }
    // Judged at the time of writing and under the record's own policy. If Robin's grant lasts
    // until 200, a record from 150 remains valid when it is read at 500, but one dated 200 is
    // refused.
    if (roleIn(written.body, event.pubkey, event.created_at) !== 'write') {
      throw new Error('Record author has no write grant.');
    }
    const { id, text, source, observedAt, supersedes } = body;
    const kind = RECORD_KINDS.find((each) => each === body.kind);
    const isWritten = isContextText(text, LONGEST_RECORD) && isContextText(source, LONGEST_SOURCE);
    if (!isHexKey(id) || !kind || !isWritten || !isTime(observedAt)) throw new Error('Invalid context record.');
    if (supersedes !== undefined && !isHexKey(supersedes)) throw new Error('Invalid correction reference.');
    const correction = supersedes && { supersedes };
    return {
      event,
      body: { v: 1, collection, policy: written.event, kind, text, source, observedAt, ...correction, id },
      policy: written.body,
    };
  }

  function snapshot(value: unknown): CheckedSnapshot {
    const { event, body } = readContextEvent(value, 'snapshot', verify);
    const now = policy(body.policy);
    const { collection, owner } = now.body;
    if (event.created_at < now.event.created_at) throw new Error('Snapshot predates its policy.');
    const { revision, parent } = body;
    if (body.v !== 1 || body.collection !== collection || !isPositiveInteger(revision)) {
      throw new Error('Invalid context snapshot.');
    }
    // The first revision must state null explicitly, as a missing parent is undefined and is
    // refused.
    if (revision === 1 ? parent !== null : !isHexKey(parent)) throw new Error('Invalid snapshot parent.');
    const ancestors = readAncestors(body.ancestors, revision, parent as string | null);
    if (roleIn(now.body, event.pubkey, event.created_at) !== 'write') {
      throw new Error('Snapshot author has no write grant.');
    }
    if (!Array.isArray(body.records) || body.records.length > MOST_RECORDS) {
      throw new Error('Too many context records.');
    }
    // Filled while the records are read in order, so it has only the earlier ids. A record that
    // corrects itself or a later one is therefore refused as unknown.
    const ids = new Set<string>();
    const records = body.records.map((each: unknown) => {
      const found = record(each, owner, collection);
      const { scope, room, epoch } = found.policy;
      // Records from earlier epochs stay valid after the grants change: one from epoch 1 fits a
      // snapshot of epoch 2, but not the reverse. Scope and room must be the same throughout.
      const isOfNow = scope === now.body.scope && room === now.body.room && epoch <= now.body.epoch;
      if (!isOfNow || found.event.created_at > event.created_at) {
        throw new Error('Record policy or timestamp does not match the collection.');
      }
      const { id, supersedes } = found.body;
      if (ids.has(id)) throw new Error('Duplicate context record.');
      if (supersedes && !ids.has(supersedes)) throw new Error('Correction refers to an unknown record.');
      ids.add(id);
      return found;
    });
    const events = records.map((each) => each.event);
    return {
      event,
      body: {
        v: 1,
        collection,
        policy: now.event,
        revision,
        parent: parent as string | null,
        ancestors,
        records: events,
      },
      policy: now,
      records,
    };
  }

  return { policy, record, snapshot };
}

function readGrants(value: unknown, { pubkey: owner, created_at }: NostrEvent): readonly ContextGrant[] {
  if (!Array.isArray(value) || value.length > MOST_GRANTS) throw new Error('Too many context grants.');
  // Starts with the owner, so a grant to the owner fails in the same way as a duplicate.
  const subjects = new Set<unknown>([owner]);
  return value.map((grant: unknown): ContextGrant => {
    // Anything that is not an object becomes an empty one, which then fails the check of the
    // subject.
    const { subject, role, expiresAt, agent } = isRecord(grant) ? grant : {};
    if (!isHexKey(subject) || subjects.has(subject) || !ROLES.includes(role) || !isTime(expiresAt)) {
      throw new Error('Invalid context grant.');
    }
    subjects.add(subject);
    const terms = { subject, role: role as ContextRole, expiresAt };
    if (agent === undefined) return terms;
    const owned = readAgentOwner(agent);
    // The proof is weighed at the policy's own date and not at the present time. Old policies
    // inside records thus remain valid after an attestation ends, while `holds` decides whether it
    // still gives access.
    if (!owned || weighOwnership(owned, subject, created_at) !== 'proof') {
      throw new Error('Invalid agent ownership proof.');
    }
    return { ...terms, agent: owned };
  });
}

/**
 * For revision 3 with parent b, only a list such as [a, b] passes: two different ids, the last of
 * them the parent. For revision 1 the list is empty, and its missing last entry counts as null,
 * like the parent.
 */
function readAncestors(value: unknown, revision: number, parent: string | null): readonly string[] {
  const isChain =
    Array.isArray(value) &&
    value.length === revision - 1 &&
    value.length <= MOST_ANCESTORS &&
    value.every(isHexKey) &&
    new Set(value).size === value.length &&
    (value.at(-1) ?? null) === parent;
  if (!isChain) throw new Error('Invalid context ancestry.');
  return value;
}

/**
 * Zero is allowed, unlike for revisions and epochs, which start at 1.
 */
const isTime = (value: unknown): value is number => isWholeNumber(value) && value >= 0;
