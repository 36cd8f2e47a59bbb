import { canonicalJson } from '../encoding/canonical-json.ts';
import type { BoardRecord, BoardRecordBody } from './check-record.ts';

/** What a later record of an epoch changes. */
export type RecordChange =
  | { readonly kind: 'endpoints' | 'membership' | 'link-mode' }
  /** Only a newer version of the program can follow the change. */
  | { readonly kind: 'unsupported'; readonly field: string };

export type EndpointChange = {
  readonly url: string;
  readonly kind: 'relay' | 'server';
  readonly op: 'removed' | 'added';
  /** Whole seconds. */
  readonly at: number;
};

const LASTING = ['v', 'b', 'e', 'keeper', 'created', 'mode', 'keep', 'frozen', 'invite'] as const;
const MOST_CHANGES = 32;

export function classifyRecordChange(before: BoardRecordBody, after: BoardRecordBody): RecordChange {
  const differs = (field: keyof BoardRecordBody) => canonicalJson(before[field]) !== canonicalJson(after[field]);
  const isOpened = before.mode === 'approve' && after.mode === 'link' && differs('invite');
  const listed = new Set(after.members.map(canonicalJson));
  if (!before.members.every((member) => listed.has(canonicalJson(member)))) {
    return { kind: 'unsupported', field: 'members' };
  }
  const mayChange = (field: string) => isOpened && (field === 'mode' || field === 'invite');
  const field = LASTING.find((each) => !mayChange(each) && differs(each));
  if (field) return { kind: 'unsupported', field };
  if (after.seq <= before.seq) return { kind: 'unsupported', field: 'seq' };
  if (isOpened) return { kind: 'link-mode' };
  return { kind: differs('members') ? 'membership' : 'endpoints' };
}

/**
 * Whether a record is missing between those that are known, from the first epoch on that this device holds. What came before that epoch's
 * first record, it never had.
 */
export function hasRecordChainGap(records: readonly BoardRecord[], firstHeldEpoch: number): boolean {
  const known = new Set(records.map(({ event }) => event.id));
  const first = Math.min(...records.filter(({ body }) => body.e === firstHeldEpoch).map(({ body }) => body.seq));
  return records.some(({ body: { e, seq, prev } }) => {
    const isBeginning = seq === 0 || (firstHeldEpoch > 0 && e === firstHeldEpoch && seq === first);
    return !isBeginning && !known.has(prev ?? '');
  });
}

/** Which relays and servers came and went, the latest last. */
export function endpointChangeHistory(records: readonly BoardRecord[]): readonly EndpointChange[] {
  const inOrder = records.toSorted((a, b) => a.body.seq - b.body.seq);
  const changes = inOrder.slice(1).flatMap(({ event, body: after }, index) => {
    const { body: before } = inOrder[index] as BoardRecord;
    if (before.seq === after.seq) return [];
    const at = event.created_at;
    return (['relay', 'server'] as const).flatMap((kind): EndpointChange[] => {
      const [left, right] = [before[`${kind}s`], after[`${kind}s`]];
      const removed = left.filter((url) => !right.includes(url));
      const added = right.filter((url) => !left.includes(url));
      return [
        ...removed.map((url) => ({ url, kind, op: 'removed' as const, at })),
        ...added.map((url) => ({ url, kind, op: 'added' as const, at })),
      ];
    });
  });
  return changes.slice(-MOST_CHANGES);
}
