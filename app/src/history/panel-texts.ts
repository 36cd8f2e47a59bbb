/*
 * Turns the state and results of recovery and deletion into the sentences that the person reads.
 * The functions keep no state: counts, boxes, rows and relay answers come in as arguments, and
 * strings or dialog descriptions go out. Recovery passes through it in order, from the
 * introduction and the question to the progress while pages arrive and the report at the end. The
 * deletion texts are built from shared sentence openings, so that both variants promise the same
 * order of steps.
 */
import type { DeletionAnswer } from '../../../lib/deletion/deletion-writer.ts';
import { formatClock } from '../../../lib/ui/dates.ts';
import type { MigrationBox } from '../people/boxes/migration-boxes.ts';
import type { RunReport, RunRow } from './run.ts';

/** What the two panels say. */
export const TEXTS = {
  cannotSeal: 'This signer cannot make the private NIP-44 handoff required for recovery.',
  noBox:
    'Add your own current contact card, then choose Check box. Recovery is offered only after its signed claim and current status verify this account as master or stash.',
  whereCardsAre:
    'You add your card under People, with “Paste a contact card or its link…”. It then stands on this page, with “Check box status” below it.',
  noRelay: 'Choose at least one readable default relay before recovering history.',
  reading: 'Reading the selected relay windows…',
  busy: 'This history is being brought home, or some of it is being deleted. Try again when that is done.',
  stopped: 'Stopped. The next run goes on here.',
  search: 'Search is explicit and local. It has no relay, box or signer request.',
  opening: 'Opening this device’s encrypted imported-history index…',
  waitingForBox: 'Waiting for the selected box’s private deletion receipt…',
  mayHold: 'The box was not reached and may still hold it. The next run that reaches it tells it first.',
  notAuthored:
    'Public relays: no request sent, because this received NIP-17 outer wrapper is not signed by this account.',
  noPublicRelay: 'Public relays: no configured writable public relay; no deletion request was sent.',
} as const;

/**
 * Adds a plain "s" for every count but 1, so 0 gives "0 pages". The word has to end in a noun that
 * forms its plural that way.
 */
const plural = (count: number, word: string) => `${count} ${word}${count === 1 ? '' : 's'}`;
/**
 * For display alone: twelve characters do not identify a box, so requests and lookups need the
 * whole key.
 */
const shortNode = (node: string) => `${node.slice(0, 12)}…`;

/**
 * Every authority other than "master" is shown as a stash.
 */
export const boxLabel = ({ node, authority, validUntil }: MigrationBox): string =>
  `${authority === 'master' ? 'Master' : 'Stash'} box ${shortNode(node)} (checked until ${formatClock(validUntil)})`;

/**
 * The number is that of relays times classes, not of relays: two relays give "4 independent
 * relay/class windows".
 */
export const introduction = (windows: number): string =>
  `Choose a freshly checked box. The next action has ${plural(windows, 'independent relay/class window')}; a completed one moves older, while a partial one stays put. Recovery is never a background sync.`;

/** `keeper` is who runs the box, when nothing that the account has signed says that it is theirs. */
export function recoveryQuestion(windows: number, relays: number, node: string, keeper: string | null) {
  // The 30 days are written out here, while `WINDOW_SECONDS` in progress.ts sets the real length.
  // Whoever changes one has to change the other.
  const plan =
    `Quendle will make ${plural(windows, 'bounded relay/class request')} across ${plural(relays, 'configured read relay')}. ` +
    'Completed requests move to their next older 30-day window; limited, closed and timed-out requests do not advance. ' +
    `Verified original events go in encrypted NIP-59 requests to ${shortNode(node)}. Relays will see the bounded requests; ` +
    'the box receives no plaintext search query.';
  // A null `keeper` means that the box is the person's own. Otherwise the question first names who
  // makes the claim, so that the person can refuse before anything is read.
  return {
    title: 'Bring this recent history home?',
    message: keeper === null ? plan : `${keeper} says that you keep your history in this box. ${plan}`,
    confirmLabel: 'Bring it home',
  };
}

/**
 * Shown again with each report of a run. An outcome that has not occurred yet has no entry in the
 * map and counts as 0.
 */
export const progressText = ({ pages, outcomes }: Pick<RunReport, 'pages' | 'outcomes'>): string => {
  // A duplicate counts as kept, because the box has that event already: 3 stored and 2 duplicate
  // give "5 events kept".
  const kept = (outcomes.get('stored') ?? 0) + (outcomes.get('duplicate') ?? 0);
  return `${TEXTS.reading} ${plural(pages, 'page')} read, ${plural(kept, 'event')} kept.`;
};

/**
 * Joins the sentences with spaces, the problem first if there is one. Only null is filtered out,
 * so a sentence that does not apply must be null or left out of the list, not an empty string.
 */
export function reportText(report: RunReport): string {
  const { events, outcomes, messages, closed, notes, finished } = report;
  // Outcomes stand in the order in which they entered the map, such as "3 stored, 2 duplicate". An
  // empty map joins to an empty string, and the fallback takes its place.
  const said = Array.from(outcomes, ([outcome, count]) => `${count} ${outcome}`).join(', ') || 'no events to retain';
  return [
    report.problem,
    `Verified ${plural(events, 'distinct relay event')}; box outcomes: ${said}.`,
    `This device indexed ${plural(messages.stored, 'decryptable NIP-17 message')} (${messages.duplicate} already present; ` +
      `${closed} remained raw only) and ${plural(notes.stored, 'account-authored public note')} (${notes.duplicate} already present).`,
    `${plural(finished, 'completed relay/class request')} will move to an older window next time; partial requests remain on this window.`,
    ...leftOut(report),
  ]
    .filter((sentence) => sentence !== null)
    .join(' ');
}

/**
 * Gives one sentence for each kind of loss that occurred, and an empty list when there was none,
 * so that the report then ends without a remark.
 */
function leftOut({ messages, notes, tooLarge, crowded }: RunReport): readonly string[] {
  // Messages and notes are counted together here: 2 messages and 1 note that found the index full
  // give "3 items".
  const full = messages.full + notes.full;
  const long = messages['too-long'] + notes['too-long'];
  // Each condition spreads either one sentence or nothing. `crowded` needs none, since an empty
  // list maps to no sentences, and several places get a sentence each.
  return [
    ...(full > 0 ? [`This device’s index is full: ${plural(full, 'item')} can only be found in the box.`] : []),
    ...(long > 0 ? [`${plural(long, 'item')} too long for this device’s index.`] : []),
    ...(tooLarge > 0 ? [`${plural(tooLarge, 'event')} too large for relays to carry to the box.`] : []),
    ...crowded.map((where) => `Not everything of one second could be read: ${where}.`),
  ];
}

/**
 * `class` is a reserved word and cannot name a variable, so it is taken out as `side`.
 */
export const rowText = ({ relay, class: side, terminal, accepted, duplicate, invalid, rejected }: RunRow): string =>
  `${relay} · ${side} · ${terminal}: accepted ${accepted}, duplicate ${duplicate}, invalid ${invalid}, rejected ${rejected}.`;

/**
 * This and the next text are unfinished on purpose of grammar: `deletionQuestion` adds the noun to
 * the first and a comma or full stop to the second.
 */
const FIRST_THE_BOX = 'Quendle will first ask the selected box to record a private deletion barrier for this exact';
const THEN_HERE = 'Only after its authenticated receipt will this browser remove its encrypted search material';

/**
 * Only an event that the account signed itself leads to public deletion requests. For a received
 * wrapper the text says that none will be sent, so the flag has to match what the deletion then
 * does.
 */
export const deletionQuestion = (isAuthored: boolean) => ({
  title: 'Delete this imported message?',
  message: isAuthored
    ? `${FIRST_THE_BOX} account-authored event. ${THEN_HERE}, then it will make a signed kind-5 deletion request to each configured public relay and show each acknowledgement. An acknowledgement is not proof that a relay erased bytes or that another client discarded a copy.`
    : `${FIRST_THE_BOX} stored outer event. ${THEN_HERE}. A received NIP-17 outer wrapper is ephemeral-signed, not authored by this account, so no invalid public kind-5 deletion request will be sent. Public copies held by other people or relays may remain.`,
  confirmLabel: 'Delete locally and from box',
  danger: true,
});

/**
 * Its message ends with `TEXTS.mayHold`, so a change of that text changes this question too.
 */
export const DELETE_HERE_ALONE = {
  title: 'Delete it from this device alone?',
  message: `Your box cannot be reached now. ${TEXTS.mayHold}`,
  confirmLabel: 'Delete from this device',
  danger: true,
};

/**
 * An empty `detail` makes the inner expression an empty string, so no empty brackets follow the
 * status.
 */
export const publicDeletionText = (answers: readonly DeletionAnswer[]): string =>
  `Public relays: ${answers.map(({ relay, status, detail }) => `${relay} ${status}${detail && ` (${detail})`}`).join('; ')}.`;
