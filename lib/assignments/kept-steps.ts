import { isRecord, isWholeNumber } from '../check.ts';
import { createTurns } from '../flow/turns.ts';
import { type NostrEvent, readEvent } from '../nostr/event.ts';
import { parseJson } from '../parse-json.ts';
import type { LargeRecords } from '../storage/large-records.ts';
import type { KnownStep } from './fold.ts';
import { readStep } from './step.ts';
import type { SignedStep } from './transitions.ts';

/** A device's storage for a room's assignments. Each step has its own record, so that a new one does not rewrite the others. */
export type KeptSteps = {
  readonly known: readonly KnownStep[];
  readonly unsent: readonly KeptUnsent[];
};

export type KeptUnsent = SignedStep & {
  readonly envelope: NostrEvent | null;
  readonly isReviewed: boolean;
  /** The step was given up. When the caller repeats the request, the same event is sent. */
  readonly isOver: boolean;
};

export type StepRecords = Pick<LargeRecords, 'all' | 'write'>;

export type StepStore = {
  read(): Promise<KeptSteps>;
  /** Stores steps, and removes those that are null. Calls run in their order, or a step that was sent could be stored as unsent. */
  write(steps: ReadonlyMap<string, KnownStep | KeptUnsent | null>): Promise<void>;
};

export function createStepStore(records: StepRecords): StepStore {
  const inTurn = createTurns();
  return {
    read: () => readKeptSteps(records),
    write: (steps) =>
      inTurn(async () => {
        if (steps.size > 0) await records.write(new Map(Array.from(steps, ([id, kept]) => [id, kept && textOf(kept)])));
      }),
  };
}

async function readKeptSteps(records: StepRecords): Promise<KeptSteps> {
  const known: KnownStep[] = [];
  const unsent: KeptUnsent[] = [];
  for (const text of (await records.all()).values()) {
    const record = parseJson(text);
    const event = isRecord(record) ? readEvent(record.event) : null;
    // the step's signature was checked before it was stored, and the store is sealed
    const step = event && readStep(event.content);
    if (!isRecord(record) || !event || !step) {
      console.warn('A step of an assignment could not be read from this device');
      continue;
    }
    const { isReviewed, isOver, isLate } = record;
    if (isReviewed === undefined) {
      const heardAt = isWholeNumber(record.heardAt) ? record.heardAt : undefined;
      known.push({ event, step, isLate: isLate === true, heardAt, sealed: readEvent(record.sealed) ?? undefined });
    } else {
      const envelope = readEvent(record.envelope);
      unsent.push({ event, step, envelope, isReviewed: isReviewed === true, isOver: isOver === true });
    }
  }
  return { known, unsent };
}

/** The step itself is not stored: it is read from its event. */
const textOf = (kept: KnownStep | KeptUnsent): string => JSON.stringify(Object.assign({}, kept, { step: undefined }));
