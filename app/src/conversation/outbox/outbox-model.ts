import type { Seconds } from '../../../../lib/flow/clock.ts';
import { isTooOld, type PendingRecord } from './pending-message.ts';

export type OutboxAction = 'undo' | 'edit' | 'retry' | 'delete' | 'diagnose';

export type OutboxRow = {
  readonly id: string;
  readonly text: string;
  /** The names of its files, where the text does not tell them. */
  readonly files: string;
  readonly status: string;
  /** `problem` needs the person; the rest goes on by itself. */
  readonly tone: 'calm' | 'problem';
  readonly actions: readonly OutboxAction[];
};

export const ACTION_LABELS: Readonly<Record<OutboxAction, string>> = {
  undo: 'Undo',
  edit: 'Edit',
  retry: 'Retry',
  delete: 'Delete',
  diagnose: 'Run diagnostics',
};

type Standing = Pick<OutboxRow, 'status' | 'actions'> & { readonly tone?: OutboxRow['tone'] };

/**
 * `destructsAt` is when the room destroys itself. `secondsUntil` tells within how many seconds an event leaves, where
 * each waits for its time.
 */
export const outboxRows = (
  records: readonly PendingRecord[],
  nowMs: number,
  destructsAt = Number.POSITIVE_INFINITY,
  secondsUntil: (eventId: string) => number | null = () => null,
): readonly OutboxRow[] =>
  records.map((record) => {
    const isTooLate = isWaiting(record) && nowMs / 1000 >= destructsAt - LAST_SECONDS;
    const { status, actions, tone = 'calm' } = isTooLate ? TOO_LATE : standingOf(record, nowMs, secondsUntil);
    const possible = actions.filter((action) => action !== 'edit' || record.editable);
    const { id, text } = record;
    const files = record.files.filter((name) => !text.includes(name)).join(', ');
    return { id, text, files, status, tone, actions: possible };
  });

/** Whoever still wants to say it somewhere has no longer than that. */
const LAST_SECONDS = 60;
const TOO_LATE: Standing = {
  status: 'Will not be sent: the room is self-destructing',
  tone: 'problem',
  actions: ['edit', 'delete'],
};

/** It is neither out nor on its way. */
const isWaiting = ({ state, acknowledged, renewing, uploading }: PendingRecord): boolean =>
  (state === 'waiting' || state === 'refused') && !acknowledged && !renewing && !uploading;

function standingOf(record: PendingRecord, nowMs: number, secondsUntil: (eventId: string) => number | null): Standing {
  const { state, reason, retryAt } = record;
  if (record.acknowledged) return { status: 'Sent', actions: [] };
  const seconds = state === 'sending' ? secondsUntil(record.event.id) : null;
  if (seconds !== null) {
    return { status: `Waiting for this quiet room’s next slot, within ${inWords(seconds)}…`, actions: [] };
  }
  if (state === 'sending' || record.renewing) return { status: 'Sending…', actions: [] };
  // most attempts only find out that the storage still sleeps
  if (record.uploading) return { status: reason ?? 'Uploading to the group’s storage…', actions: ['edit', 'delete'] };
  if (state === 'holding') {
    const seconds = Math.max(1, Math.ceil((record.holdUntil - nowMs) / 1000));
    return { status: `Sending in ${seconds} s`, actions: ['undo'] };
  }
  if (state === 'moved') {
    return {
      status: 'Not sent: this conversation has moved on. Copy the text to send it again.',
      tone: 'problem',
      actions: ['edit', 'delete'],
    };
  }

  const back: OutboxAction = 'edit';
  const byHand: readonly OutboxAction[] = ['retry', ...(state === 'unknown' ? [] : [back]), 'delete'];
  if (isTooOld(record, nowMs / 1000)) {
    return { status: 'Not sent for more than a day. Send it now?', tone: 'problem', actions: byHand };
  }
  if (reason !== null) return { status: reason, tone: retryAt === null ? 'problem' : 'calm', actions: byHand };
  if (state === 'waiting') return { status: 'Waiting for a connection', actions: [back, 'delete'] };
  if (retryAt !== null) {
    const status = state === 'refused' ? 'Not accepted yet. Trying again soon.' : 'No answer yet. Trying again soon.';
    return { status, actions: byHand };
  }
  const status = state === 'refused' ? 'Not sent: no relay accepted it.' : 'No answer. It may not have been sent.';
  return { status, tone: 'problem', actions: [...byHand, 'diagnose'] };
}

const inWords = (seconds: Seconds): string => {
  const minutes = Math.ceil(seconds / 60);
  return `${minutes} ${minutes === 1 ? 'minute' : 'minutes'}`;
};
