import type * as Y from 'yjs';
import { wipe } from '../../crypto/bytes.ts';
import type { Clock } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { analyseRemoteUpdate } from '../receive/analyse.ts';
import type { ArrivedEdit } from '../receive/context.ts';
import { judgeUpdatePolicy } from '../receive/policy.ts';
import type { VoidedClocks } from '../receive/struct-graph.ts';
import { listOf } from '../receive/struct-graph.ts';
import { readSignedBytes } from '../send/sign-update.ts';
import { createDocumentCopies } from '../session/document-copies.ts';
import type { EpochRow, RecordsRow } from '../store/epoch-rows.ts';
import type { InboxRow } from '../store/received-rows.ts';
import type { SignedRow } from '../store/sent-rows.ts';
import { checkBoardEvent, type ExpectedBoardEvent } from '../wire/check-event.ts';
import { onePerPlace } from '../wire/parts.ts';
import type { UpdatePart } from '../wire/payloads.ts';
import { reassembleUpdateParts } from '../wire/whole-parts.ts';
import { createRest } from './rest.ts';

/** An edit that this device has had before, by any writer. */
export type KnownEdit = Pick<ArrivedEdit['payload'], 'ranges' | 'yBytes'> & {
  readonly eventIds: readonly string[];
  /** This device made it, and has lost it. */
  readonly isLost: boolean;
};

/** All that is kept of a board's edits, as it lies on the disk. */
export type KeptEvents = {
  readonly boardId: string;
  readonly epochs: readonly EpochRow[];
  readonly records: readonly RecordsRow[];
  readonly signed: readonly SignedRow[];
  readonly lost: readonly InboxRow[];
  /** Whole seconds. */
  readonly now: number;
};

type KeptEvent = { readonly event: NostrEvent; readonly epoch: number; readonly isLost: boolean };
type Part = KeptEvent & { readonly participant: string; readonly device: string; readonly payload: UpdatePart };

/** Reads the edits of the present epoch and the one before, oldest first. What does not count any more is left out. */
export async function readKnownEdits(kept: KeptEvents, clock: Clock): Promise<readonly KnownEdit[]> {
  const { boardId, epochs, records, now } = kept;
  const rest = createRest(clock);
  const expected = new Map<number, ExpectedBoardEvent>();
  for (const { epoch, keys, rekeyCreatedAt } of epochs.slice(-2)) {
    const scope = boardScope(keys, boardId, 'update');
    const of = { kind: BOARD_UPDATE_KIND, boardId, epoch: keys, scope, rekeyCreatedAt, now } as const;
    expected.set(epoch, { ...of, isVerified: true });
  }

  const wholes = new Map<string, Part[]>();
  for (const { event, epoch, isLost } of listEvents(kept)) {
    await rest();
    const about = expected.get(epoch);
    const checked = about && checkBoardEvent(event, about);
    if (checked?.status !== 'accepted' || checked.type !== 'u') continue;
    const { participant, device, payload } = checked;
    const mark = [epoch, device, payload.sh, payload.of].join();
    const part = { event, epoch, isLost, participant, device, payload };
    listOf(wholes, mark).push(part);
  }
  for (const { scope } of expected.values()) wipe(scope.key);

  const edits = [...wholes.values()].flatMap((found) => {
    // an edit may have been signed more than once
    const parts = onePerPlace(found as [Part]);
    if (!parts) return [];
    const [{ epoch, participant, device }] = parts;
    const sent = parts.map((part) => ({ ...part.payload, device }));
    const whole = reassembleUpdateParts(sent, { boardId, device });
    const view = records.find((row) => row.epoch === epoch)?.view;
    if (!whole.ok || !whole.value.ranges || !view) return [];
    const { ranges, yBytes } = whole.value;
    if (judgeUpdatePolicy(epoch, participant, device, { ranges }, view).kind !== 'ready') return [];
    const eventIds = found.map((part) => part.event.id);
    const at = Math.min(...found.map((part) => part.event.created_at));
    return [{ at, edit: { ranges, yBytes, eventIds, isLost: found.some((part) => part.isLost) } }];
  });
  return edits.sort((a, b) => a.at - b.at).map(({ edit }) => edit);
}

export type AppliedEdits = {
  /** All of what these events brought is in the document. */
  readonly taken: ReadonlySet<string>;
  readonly voided: VoidedClocks;
};

/** Brings edits into a document for as long as any of them fits. */
export async function applyKnownEdits(
  doc: Y.Doc,
  edits: readonly KnownEdit[],
  floor: VoidedClocks,
  clock: Clock,
): Promise<AppliedEdits> {
  const copies = createDocumentCopies(doc);
  const rest = createRest(clock);
  const taken = new Set<string>();
  let voided = floor;
  let left = edits;
  for (let before = -1; before !== left.length; ) {
    before = left.length;
    const waiting: KnownEdit[] = [];
    for (const edit of left) {
      await rest();
      const analysis = analyseRemoteUpdate(doc, edit.yBytes, voided, copies.try);
      if (analysis.status === 'ready' || analysis.status === 'waiting') voided = analysis.voided;
      if (analysis.status === 'waiting') waiting.push(edit);
      if (analysis.status !== 'ready') continue;
      copies.accept();
      if (!analysis.hadDead) for (const id of edit.eventIds) taken.add(id);
    }
    left = waiting;
  }
  return { taken, voided };
}

function* listEvents({ signed, lost }: KeptEvents): Iterable<KeptEvent> {
  for (const row of signed) {
    const isInDocument = row.origin === 'remote' && ['applied', 'covered', 'reoffer'].includes(row.status);
    const isSent = row.origin === 'local' && row.possiblyPublished;
    if (!isInDocument && !isSent && !row.judgement) continue;
    const event = row.origin === 'remote' ? row.event : readSignedBytes(row.bytes);
    if (event) yield { event, epoch: row.epoch, isLost: false };
  }
  for (const { event, epoch } of lost) yield { event, epoch, isLost: true };
}
