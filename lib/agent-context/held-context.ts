import { fromUtf8, toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { openEnvelope } from '../files/envelope.ts';
import { describeEnvelope } from '../files/envelope-format.ts';
import { readContextJson } from './context-event.ts';
import { CONTEXT_FILE_LIMIT, type ContextPointer, isLocal } from './pointer.ts';
import type { CheckedPolicy, CheckedSnapshot, PolicyChecker } from './policy.ts';

/** A collection in this device's storage. */
export type HeldContext = {
  readonly snapshot: CheckedSnapshot;
  /** The key in hex that opens the file of this revision, and of the next ones until the grants change. */
  readonly key: string;
  readonly envelope: Uint8Array<ArrayBuffer>;
  /** Null until the revision is on a file server. */
  readonly pointer: ContextPointer | null;
};

/** Opens one revision. Only its recipient can read it. */
export type ContextAccess = {
  readonly policy: CheckedPolicy;
  readonly key: string;
  readonly head: string;
  readonly pointer: ContextPointer;
};

/** The limit of the older envelope formats. */
const OLDER_FILE_LIMIT = 2_097_152;

/** Throws when the file is not the one that the access describes. */
export function openContextFile(
  checker: PolicyChecker,
  { policy, key, head, pointer }: ContextAccess,
  envelope: Uint8Array<ArrayBuffer>,
): HeldContext {
  const limit = formatOf(envelope) === 'TVRKENC2' ? CONTEXT_FILE_LIMIT : OLDER_FILE_LIMIT;
  if (envelope.length > limit) throw new Error(NO_ENVELOPE);
  if (envelope.length !== pointer.size || toHex(sha256(envelope)) !== pointer.sha256) {
    throw new Error('Encrypted context hash or size mismatch.');
  }
  const snapshot = checker.snapshot(readContextJson(fromUtf8(openEnvelope(envelope, key).source)));
  if (snapshot.event.id !== head || snapshot.policy.event.id !== policy.event.id) {
    throw new Error('Context snapshot does not match the signed access.');
  }
  return { snapshot, key, envelope, pointer: isLocal(pointer) ? null : pointer };
}

const NO_ENVELOPE = 'Encrypted context envelope format or size is invalid.';

function formatOf(envelope: Uint8Array): string {
  try {
    return describeEnvelope(envelope).format;
  } catch {
    throw new Error(NO_ENVELOPE);
  }
}

/**
 * Throws unless the later one continues the stored one: signed records cannot be removed, and revoked access cannot be
 * restored.
 */
export function checkSuccession({ snapshot: before }: HeldContext, { snapshot: next }: HeldContext): void {
  if (before.event.id === next.event.id) return;
  const [old, now] = [before.policy.body, next.policy.body];
  if (old.owner !== now.owner || now.epoch < old.epoch) throw new Error('Context policy rollback refused.');
  const isSamePolicy = before.policy.event.id === next.policy.event.id;
  if (old.scope !== now.scope || old.room !== now.room || (old.epoch === now.epoch && !isSamePolicy)) {
    throw new Error('Context policy changed without a new epoch.');
  }
  const chain = [...before.body.ancestors, before.event.id];
  if (!chain.every((id, index) => next.body.ancestors[index] === id)) {
    throw new Error('Context history conflict: keep both access files and reconcile from the current head.');
  }
  if (!before.records.every(({ event }, index) => next.records[index]?.event.id === event.id)) {
    throw new Error('Context update removed signed history.');
  }
}
