import { npubEncode } from 'nostr-tools/nip19';
import type { BoardPeople, PersonOnBoard } from '../../../lib/board/people/people.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { setApart } from '../../../lib/ui/set-apart.ts';
import { formatDueDate, localDateText } from '../words/dates.ts';
import { shortKey } from '../words/people.ts';
import { oneRelayText } from './change-words.ts';
import { atStart, boardName } from './naming.ts';

/** The day of a time in whole seconds, such as "21 Nov". */
export const shortDate = (seconds: Seconds): string =>
  formatDueDate(localDateText(new Date(seconds * 1000)), { day: 'numeric', month: 'short' }) ?? '';

/** The name of a person who has not told the board their own, for themselves. */
export const YOU = 'You';

/** The line below a member's name. */
export function personLine(
  { person, isYou, isKeeper, since, devices }: PersonOnBoard,
  name: string,
  isLeaving: boolean,
): string {
  const key = shortKey(person);
  if (isLeaving) return name === key ? 'Being removed' : `Being removed · ${key}`;
  return [
    isYou && name !== YOU && YOU,
    isKeeper ? 'Looks after this board' : since !== null && `Joined ${shortDate(since)}`,
    devices === 1 ? '1 device' : `${devices} devices`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export const ONLY_YOU = 'Just you so far.';
export const NEWCOMERS = 'Someone who has only just joined may not be listed yet.';
export const UNREADABLE = 'The list of people couldn’t be read on this device. Try again.';

export const lockedText = (board: string): string =>
  `One change at a time. Remove and Replace link come back once ${boardName(board)} has switched to the new key.`;

export const keeperDeviceText = (name: string): string => {
  const board = boardName(name);
  return `You look after ${board} from this device. If you lose it, nobody can remove people from ${board} or replace its link.`;
};

/** The keeper has only opened the board on this device. Their saved list may not lead back to it, so they need a copy before they leave. */
export const otherDeviceText = (name: string): string =>
  `You look after ${boardName(name)} from another device, where you can invite people and remove them. To do so here as well, export the board to be safe, then leave it on this device, and choose “Recover keeper access” under “Find your boards”.`;

type Mode = BoardPeople['mode'];

export const MODES: Readonly<Record<Mode, string>> = {
  link: 'Anyone with the invite link can join.',
  approve: 'People with the request link ask first. You approve each request.',
};

export const LINK_MISSING = {
  'welcome-pending': () => 'The new invite link appears here once a relay has it.',
  'not-own': (board: string) =>
    `Someone else who holds ${boardName(board)}’s key made the current link, so it isn’t shown here. Replace link to make your own.`,
} as const;

export const REPLACE_HINT = 'The old link is turned off and a new one is made. People listed here keep access.';

/** Something that the keeper is to read before they do it. */
export type Question = {
  readonly title: string;
  readonly paragraphs: readonly string[];
  /** The whole key of the person whom the question is about: names can be chosen freely. */
  readonly key?: string;
  readonly keep: string;
  readonly confirm: string;
  readonly isDanger?: boolean;
  /** Why it can't be done without a connection. */
  readonly offline?: string;
};

const PEOPLE_LACKING =
  'You took up this board from your board list. People this computer hasn’t heard from since then aren’t listed. They lose access, and will need the new link.';

type Change = {
  readonly board: string;
  readonly hasOneRelay: boolean;
  /** People may be on the board of whom this computer has not heard. */
  readonly mayLackPeople: boolean;
};

type Removal = Change & { readonly person: string; readonly name: string; readonly hasFiles: boolean };

export function removePersonQuestion(removal: Removal): Question {
  const { person, board, hasFiles, hasOneRelay, mayLackPeople } = removal;
  const name = setApart(removal.name);
  const files = `${name} can still open files that were already on ${boardName(board)}, for as long as the file servers keep them.`;
  return {
    title: `Remove ${name}?`,
    paragraphs: [
      `${atStart(boardName(board))} gets a new key that ${name} isn’t given. Your changes from now on use it.`,
      `${name} keeps what they’ve already seen, and any copies they made.`,
      ...(hasFiles ? [files] : []),
      `Other people’s devices switch to the new key once a relay passes it on. Until a device has switched, ${name} can still read what it sends.`,
      ...(hasOneRelay ? [oneRelayText(board)] : []),
      ...(mayLackPeople ? [PEOPLE_LACKING] : []),
      `You can’t undo this. To let ${name} back in later, send them the new invite link. Anyone who has only just joined and isn’t listed yet may need it too.`,
    ],
    key: npubEncode(person),
    keep: `Keep ${name}`,
    confirm: `Remove ${name}`,
    isDanger: true,
    offline: 'Removing someone needs a connection.',
  };
}

export const replaceLinkQuestion = ({ board, hasOneRelay, mayLackPeople }: Change): Question => ({
  title: 'Replace the invite link?',
  paragraphs: [
    'The current link is turned off once the relays have the notice, and a new one appears here.',
    'People listed here keep access. Anyone who has only just joined and isn’t listed yet may need the new link.',
    ...(hasOneRelay ? [oneRelayText(board)] : []),
    ...(mayLackPeople ? [PEOPLE_LACKING] : []),
    'You can’t undo this.',
  ],
  keep: 'Keep link',
  confirm: 'Replace link',
  offline: 'Replacing the link needs a connection.',
});

/** Before people come onto the board in another way than now. */
export const modeQuestion = (mode: Mode, { mayLackPeople }: Pick<Change, 'mayLackPeople'>): Question =>
  ({
    approve: {
      title: 'Use join requests?',
      paragraphs: [
        'The board changes its key and retires the old invite link. People already in keep access; new people need your approval.',
        ...(mayLackPeople ? [PEOPLE_LACKING] : []),
      ],
      keep: 'Not now',
      confirm: 'Change joining',
      offline: 'Replacing the link needs a connection.',
    },
    link: {
      title: 'Use an invite link?',
      paragraphs: [
        'A new link gives anyone who holds it access to the current board. Waiting requests stay waiting until you decide.',
      ],
      keep: 'Not now',
      confirm: 'Change joining',
    },
  })[mode];

export const approveQuestion = (name: string, person: string): Question => ({
  title: `Approve ${setApart(name)}?`,
  paragraphs: ['This person can read and edit the board once their device receives your approval.'],
  key: npubEncode(person),
  keep: 'Not now',
  confirm: 'Approve',
});

export const declineQuestion = (name: string, person: string): Question => ({
  title: `Decline ${setApart(name)}?`,
  paragraphs: ['Their device is told the request was declined.'],
  key: npubEncode(person),
  keep: 'Not now',
  confirm: 'Decline',
});
