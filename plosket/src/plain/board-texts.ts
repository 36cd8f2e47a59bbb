/*
 * Turns the states, plans, refusals and errors of boards into the sentences and questions that a
 * person reads. The functions are pure: they take plain values, look up a fixed sentence by its
 * key and join on what depends on counts, names or dates. Nearly all the tables are complete
 * records over a type of the board library, so a new state there does not compile until it has
 * words here; the table of key refusals is partial and has a fallback instead.
 */
import type { KeeperChange } from '../../../lib/board/keeper/change.ts';
import type { RekeyPlan } from '../../../lib/board/keeper/plan.ts';
import type { KeeperRefusal } from '../../../lib/board/keeper/refusal.ts';
import type { MoveResult } from '../../../lib/board/places/move.ts';
import type { RelayEndpoint } from '../../../lib/board/places/reach.ts';
import type { BoardStanding } from '../../../lib/board/standing.ts';
import type { EpochLabel } from '../../../lib/board/upkeep/duties.ts';
import type { BoardStatus, BoardView, EndedBoard } from '../../../lib/board/view.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { Choice, Question } from '../../../lib/ui/action-dialog.tsx';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';

/** What the boards page says, and when. */

const STATUS: Readonly<Record<BoardStatus, string>> = {
  saved: 'Saved on this device',
  saving: 'Saving…',
  held: 'This device cannot write on the board for now.',
  'read-only': 'Read-only',
  error: 'Not saved',
};

const KEY_NEEDED = 'Changes are sent once the board has its next key';

/**
 * These take the place of “Saved on this device” in statusText, which may add the unsent count
 * behind them, so each has to read well with “ · 2 changes not sent yet” after it.
 */
const UNDER_WAY: Readonly<Record<EpochLabel, string>> = {
  'changing-key': 'Giving the board a new key…',
  'change-held': 'Another of your devices has changed the board’s key. Your change comes after it.',
  'relays-changing': 'Moving to the board’s new relays…',
  following: 'Moving to the board’s new key…',
  switching: 'Moving to the board’s newest key…',
  'needs-signer': 'Your signer is asked to open the board’s new key.',
  'waiting-keeper': 'Waiting for whoever keeps this board to open it.',
  'record-unsupported': 'This board needs a newer version of Quendle.',
  fork: 'The board’s key was changed in two ways. This device sends nothing until one of them holds.',
  'deep-loss': 'An earlier key of this board was replaced, and this device cannot follow. It sends nothing.',
  'stale-chain': 'This device cannot open the board’s new key. It sends nothing.',
  'key-needed': `${KEY_NEEDED}. Ask whoever keeps it to replace the link.`,
  'key-needed-keeper': `${KEY_NEEDED}. Replace the link to give it one.`,
  'key-needed-held': `${KEY_NEEDED}.`,
};

export const countChanges = (count: number): string => (count === 1 ? '1 change' : `${count} changes`);

export const askingText = (count: number): string =>
  count === 1 ? 'Somebody asks to come onto this board.' : `${count} people ask to come onto this board.`;

/** The line below a board's name. */
export function statusText({ status, closing }: Pick<BoardView, 'status' | 'closing'>, standing: BoardStanding | null) {
  // Without a standing, nothing counts as under way or unsent, and a saved board reads just “Saved
  // on this device”.
  const { epoch = null, unsent = 0 } = standing ?? {};
  // A status other than saved hides the rest: while an edit is being stored, the line is only
  // “Saving…”, whatever the standing says.
  if (status !== 'saved') return STATUS[status];
  const waiting = unsent > 0 ? ` · ${countChanges(unsent)} not sent yet` : '';
  // Closing wins over a change of key. With neither, this is null and the next line falls back to
  // the saved text. For example, epoch 'following' with 2 unsent gives “Moving to the board’s new
  // key… · 2 changes not sent yet”.
  const doing = closing ? 'Closing the board…' : epoch && UNDER_WAY[epoch];
  return (doing ?? STATUS.saved) + waiting;
}

const ENDED: Readonly<Record<EndedBoard['kind'], string>> = {
  closed: 'This board was closed for everybody.',
  removed: 'You were removed from this board.',
  'keeper-removed': 'Another of your devices has made this board anew.',
  'left-out': 'This board has gone on without you. Ask for its new link.',
};

/**
 * Kind 'closed' with one unsent change reads: “This board was closed for everybody. You can still
 * read what you had. 1 change of yours reached nobody.” With none unsent, the last sentence is
 * left out.
 */
export const endedText = ({ kind, unsentChanges }: EndedBoard): string =>
  [
    ENDED[kind],
    'You can still read what you had.',
    ...(unsentChanges > 0 ? [`${countChanges(unsentChanges)} of yours reached nobody.`] : []),
  ].join(' ');

/** What a change of key means, before anything of it is stored. */
export function keeperQuestion(change: KeeperChange, plan: RekeyPlan, nameOf: (person: string) => string): Question {
  // The Set drops a person who is in both lists of the plan, so nobody is named twice. It compares
  // people before nameOf, so two people who share a name both stay.
  const leftOut = [...new Set([...plan.notCarried, ...plan.pendingFuture])].map(nameOf);
  // Closes all three questions. “Among them” refers to those who have only just joined, so the two
  // sentences must keep this order.
  const others = [
    'The old link stops working. Whoever has only just joined may need the new one.',
    ...(leftOut.length > 0 ? [`Among them are ${leftOut.join(', ')}.`] : []),
  ];
  if (change.kind === 'approval-mode') {
    return {
      title: 'Let people in yourself?',
      message: ['Whoever has the board’s new link asks first. Everybody on the list stays.', ...others].join('\n\n'),
      confirmLabel: 'Change the link',
    };
  }
  // Once this kind and the one above have returned, the change can only be a removal, and
  // TypeScript lets `change.people` be read below.
  if (change.kind !== 'remove') {
    return {
      title: 'Replace the link?',
      message: ['Everybody on the list stays on the board.', ...others].join('\n\n'),
      confirmLabel: 'Replace link',
    };
  }
  const names = change.people.map(nameOf).join(', ');
  // A plan that defers something adds the warning about several steps. The removal itself is
  // worded the same either way.
  const removed = [
    `${names} can still read what is on the board now, and gets nothing new.`,
    ...(plan.deferred.length > 0 ? ['The board has too many edits to do it in one go: it takes several steps.'] : []),
  ];
  return {
    title: `Remove ${names}?`,
    message: [...removed, ...others].join('\n\n'),
    confirmLabel: 'Remove',
    danger: true,
  };
}

/**
 * A switch of approval mode and a plain replacement read the same here, as both give the board a
 * new link.
 */
export const pendingText = (change: KeeperChange, nameOf: (person: string) => string): string =>
  change.kind === 'remove' ? `Removing ${change.people.map(nameOf).join(', ')}…` : 'Giving the board a new link…';

export const closeQuestion = (name: string): Question => ({
  title: `Close ${name}?`,
  message: 'The board ends for everybody. They can still read what they have. This cannot be undone.',
  confirmLabel: 'Close board',
  cancelLabel: 'Keep it open',
  danger: true,
});

/** For whoever leaves a board, and for one that has ended. */
export function removalQuestion(name: string, { hasEnded, unsent }: { hasEnded: boolean; unsent: number }): Question {
  // With 3 unsent changes the message ends in “3 changes of yours reached nobody, and will be
  // lost.” With none, the person is warned of no loss.
  const lost = unsent > 0 ? [`${countChanges(unsent)} of yours reached nobody, and will be lost.`] : [];
  return {
    title: hasEnded ? `Take ${name} off this device?` : `Leave ${name}?`,
    message: [
      hasEnded
        ? 'You can no longer read it here then.'
        : 'It goes from this device, and the others keep it. With its link you can come back.',
      ...lost,
    ].join('\n\n'),
    confirmLabel: hasEnded ? 'Take off' : 'Leave board',
    danger: true,
  };
}

const CATCHING_UP = 'This device is still catching up with the board. Try again in a minute.';
const TOO_MANY = 'Too many people or devices have written on this board to change its key.';
const GONE = 'They are not on this board any more.';

/**
 * Partial on purpose of problemText: a reason without an entry gets the catching-up sentence
 * there. Two entries, clock and offline, also serve NOT_MOVED below.
 */
const REFUSED: Partial<Record<KeeperRefusal, string>> = {
  offline: 'This needs a connection.',
  'rekey-in-flight': 'Another change of this board is still on its way.',
  'not-a-member': GONE,
  'nothing-to-remove': GONE,
  'cut-too-large': `${TOO_MANY} Make a new board for those who stay.`,
  'inbox-pending': CATCHING_UP,
  'incomplete-query': CATCHING_UP,
  clock: 'The clock of this computer looks wrong. Set it, and try again.',
};

export function problemText(error: unknown): string {
  // Anything can be thrown, and taking fields out of null or undefined would throw in turn, hence
  // the empty object.
  const { name, reason } = (error ?? {}) as { readonly name?: string; readonly reason?: KeeperRefusal };
  // The error is told by its name, and its reason then picks the sentence: 'not-a-member' gives
  // “They are not on this board any more.” A reason on an error of another name is ignored.
  const known = name === 'KeeperRekeyRefusal' && reason ? REFUSED[reason] : undefined;
  if (known) return known;
  // Order matters: this is reached only when no sentence fitted. A refusal without its own words
  // and a held board ask the person to try again, and other errors go to messageOf.
  return name === 'KeeperRekeyRefusal' || name === 'BoardHeldError' ? CATCHING_UP : messageOf(error);
}

/** For a board that the person keeps, when they open it on one more device. */
export const keepingQuestion = (name: string): Choice => ({
  title: `Keep ${name} from here, too?`,
  message:
    'You can then let people in, remove them and change the board’s link on this device, too. Your others still can.',
  confirmLabel: 'Keep it here, too',
  alternativeLabel: 'Only open it',
});

type MoveRefused = Extract<MoveResult, { readonly status: 'refused' }>;

/**
 * The type demands a sentence for each reason. Those for clock and offline come from REFUSED,
 * whose entries may be absent by type, hence the casts: both must stay there, and REFUSED must be
 * defined above this table.
 */
const NOT_MOVED: Readonly<Record<MoveRefused['reason'], string>> = {
  'invalid-address': 'This is no address of a relay or file server.',
  duplicate: 'The board is there already.',
  'not-present': 'The board is not there any more.',
  'no-change': 'Nothing has changed.',
  'last-relay': 'A board needs a relay. Add another one first.',
  'too-many-relays': 'A board has eight relays at most.',
  'too-many-servers': 'A board has eight file servers at most.',
  'grace-full': 'The board has left too many places this week.',
  'daily-limit': 'The board has moved too often today.',
  'change-in-flight': 'The last change is still on its way.',
  'board-held': 'The board is getting a new key. Try again in a minute.',
  'bridge-full': 'The board is getting a new key. Try again in a minute.',
  clock: REFUSED.clock as string,
  offline: REFUSED.offline as string,
  admission: 'This relay takes only small messages.',
};

/** How a move went. Null for one that nobody waits for any more. */
export function moveText(result: MoveResult | null): string {
  if (!result) return '';
  if (result.status === 'refused') {
    // The date is added to whichever reason came with one, so each sentence above must be able to
    // stand before it.
    const until = result.graceUntil ? ` There is room again on ${formatDayOfYear(result.graceUntil)}.` : '';
    return NOT_MOVED[result.reason] + until;
  }
  if (result.status === 'changed') return 'Changed for everybody.';
  // What is left is a change that is stored but not confirmed: isRefused separates relays that
  // said no from relays that have not answered.
  return result.isRefused ? 'No relay takes the change.' : 'On its way. No relay has answered yet.';
}

const RELAY_STATES: Readonly<Record<RelayEndpoint['state'], string>> = {
  answering: 'Answers',
  checking: '',
  'not-answering': 'Does not answer',
  refused: 'Refuses the board',
};

export function placeText(place: Partial<RelayEndpoint>): string {
  // A place that was left shows its date even if it also has a state. Without either, the text is
  // empty, as it is while a relay is being checked.
  if (place.graceUntil) return `Left. Whoever was away finds the way there until ${formatDayOfYear(place.graceUntil)}.`;
  return place.state ? RELAY_STATES[place.state] : '';
}
