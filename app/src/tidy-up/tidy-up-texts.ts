/*
 * Turns the reports and the result of a tidy-up into the words that the person reads.
 * `tidyUpStepStatus` and `tidyUpStepResultText` both work on one step's report, the first for its
 * mark and the second for its sentence, and `tidyUpSummary` words the outcome of the whole run.
 * They are pure functions, so the dialog can call them again in each drawing.
 */
import type { DeletionStatus } from '../../../lib/deletion/deletion-writer.ts';
import type { FileDeletionReport } from '../files/deleting/delete-files.ts';
import type { TidyUpResult } from './run-tidy-up.ts';
import type { StepId, StepReport } from './tidy-up-steps.ts';

export const tidyUpLimitTexts = [
  'Other members’ messages and roster entries are theirs, and stay.',
  'Anything a member, a relay or anybody else already copied stays with them.',
  'A relay that accepts a deletion request may still keep a copy.',
  'Files other members shared are theirs. Anyone who opened a file may have kept it, and a file server may ignore a deletion.',
];

const ANSWERS: Readonly<Record<DeletionStatus, string>> = {
  accepted: 'accepted',
  refused: 'refused',
  unanswered: 'timed-out',
  unsent: 'not sent',
};

/**
 * The steps whose text begins with how much was found. 'check' counts as well, but words it
 * differently and at the end.
 */
const SEARCHING: readonly StepId[] = ['invitations', 'retirement', 'device', 'account'];

export type StepStatus = 'done' | 'partial' | 'skipped';

export function tidyUpStepStatus({ skipped, answers, unfinished, files }: StepReport): StepStatus {
  if (skipped) return 'skipped';
  // One answer other than 'accepted' is enough, as is one relay that has to be asked again. A step
  // with neither counts as done.
  const isPartial = unfinished.length > 0 || answers.some(({ status }) => status !== 'accepted');
  return isPartial || (files && files.deleted < files.found) ? 'partial' : 'done';
}

export function tidyUpStepResultText({ id, skipped, files, found, answers, unfinished }: StepReport): string {
  if (skipped) return skipped;
  if (files) return fileDeletionResultText(files);
  const failed = answers.filter(({ status }) => status !== 'accepted').map(({ relay }) => relay);
  // A relay that is in both lists is named once, with its answer, and not again as silent.
  const silent = unfinished.filter((relay) => !failed.includes(relay));
  // For 'device' with 2 found and an acceptance from relay A without detail, this gives "Found 2.
  // A: accepted."
  const parts = [
    ...(SEARCHING.includes(id) ? [found > 0 ? `Found ${found}.` : 'Nothing found to delete.'] : []),
    ...answers.map(({ relay, status, detail }) => `${relay}: ${ANSWERS[status]}${detail && ` (${detail})`}.`),
    ...(silent.length > 0 ? [`Did not answer the query: ${silent.join(', ')}.`] : []),
    ...(id === 'check'
      ? [found > 0 ? `${found} still found.` : 'The relays that answered hold nothing more of yours for this room.']
      : []),
  ];
  // Steps that neither search nor ask a relay, such as 'tabs', leave no parts and read 'Done.'
  return parts.join(' ') || 'Done.';
}

function fileDeletionResultText({ found, deleted, refused, pending, details }: FileDeletionReport): string {
  if (found === 0) return 'No files from this device found to delete.';
  // With 3 found, 1 deleted, 1 refused and 1 pending, it says "Deleted 1 of 3.", then that 1 was
  // not asked, then the details, then that this device asks again.
  return [
    `Deleted ${deleted} of ${found}.`,
    ...(refused > 0 ? [`${refused} not on a file server this app uploads to, so not asked.`] : []),
    ...details,
    ...(pending > 0 ? ['This device asks again each time it starts, for 7 days.'] : []),
  ].join(' ');
}

/** What is said when it is over. */
export type TidyUpSummary = {
  readonly heading: string;
  readonly text: string;
  readonly remaining: readonly string[];
  /** Nothing more is tried. */
  readonly isDone?: true;
};

export function tidyUpSummary({ refused, localRetained, unchecked, ...result }: TidyUpResult): TidyUpSummary {
  // A count of 2 reads "what: 2 on relay"; a count of null leaves just "what: relay".
  const remaining = result.remaining.map(
    ({ what, relay, count }) => `${what}: ${count === null ? relay : `${count} on ${relay}`}`,
  );
  // The order matters: a refusal goes before keys that were retained, and both go before what
  // relays still hold. Neither of these two is marked `isDone`.
  if (refused) return { heading: 'Nothing was deleted', text: refused, remaining };
  if (localRetained) {
    const text = `${localRetained} This device goes on with it by itself while Quendle is open.`;
    return { heading: 'Tidy-up paused', text, remaining };
  }
  if (remaining.length === 0) {
    const text = unchecked ?? 'Every relay that answered returned nothing more of yours for this room.';
    return { heading: 'Tidied up', text, remaining, isDone: true };
  }
  // Records remain, yet this is `isDone` too, because nothing more is tried.
  const text = 'These relays still return records of yours for this room:';
  return { heading: 'What a fresh query still finds', text, remaining, isDone: true };
}
