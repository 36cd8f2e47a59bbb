import type { KeeperChange } from '../../../lib/board/keeper/change.ts';
import type { RelayWayOut } from '../../../lib/board/places/way-out.ts';
import { atStart, boardName, hostList } from './naming.ts';

/** The people whom a change of key removes, as a text. Null when it only replaces the link. */
export type Removed = string | null;

export function removedBy(change: KeeperChange, nameOf: (person: string) => string): Removed {
  if (change.kind !== 'remove') return null;
  const [first = '', ...others] = change.people;
  return others.length === 0 ? nameOf(first) : `${change.people.length} people`;
}

export const oneRelayText = (board: string): string =>
  `${atStart(boardName(board))} uses only one relay, so if it holds the new key back, nobody else switches.`;

export const changeNeedsYouText = (removed: Removed): string =>
  removed === null ? 'Replacing the invite link needs you.' : `Removing ${removed} needs you.`;

export const cancelledText = (removed: Removed): string =>
  removed === null
    ? 'The link wasn’t replaced. Changes you made since will go out as before.'
    : `${removed} is still in. Changes you made since will reach ${removed}.`;

export const TOO_LATE = 'Too late to cancel: a relay may already have the new key.';

export const saveKeyText = (board: string): string =>
  `Save ${boardName(board)}’s new key to your board list. Your signer will ask you to approve.`;

const NOT_SENT = 'Changes you make here are saved on this device but not sent.';

/** What can be said of a change of key while it is on its way. */
export function changeTexts(name: string, removed: Removed) {
  const board = boardName(name);
  const stillIn = removed === null ? 'The link hasn’t been replaced' : `${removed} is still in`;
  return {
    heading: removed === null ? 'Replacing the invite link' : `Removing ${removed}`,
    steps: ['Prepare the new key', 'Send it to the relays', `Switch ${board} to it`],

    preparing: `Preparing the new key. This needs an answer from every relay ${board} uses.`,
    again: 'Preparing the new key again: the board changed while this waited.',
    redoing: `Someone else who holds ${board}’s key changed it at the same time. Plosket is making this change again on top of theirs.`,
    review: 'Before this goes out',
    waitingWork: (person: string) =>
      `${person}: One of their devices still had updates waiting when this was prepared, so it was not carried over. They are still in and keep access; that device only has to send those updates again.`,
    noRoom: (person: string) =>
      `${person} isn’t carried over, because ${board} already has 32 people. They lose access.`,
    fromAhead: (person: string) =>
      `${person}’s only changes are dated ahead of this device’s clock, so they aren’t carried over. They lose access.`,
    quarantined: (person: string) =>
      `${person}’s changes are being refused: too many at once, or damaged. They stay in.`,
    tooFast: (person: string) => `Some of ${person}’s changes were dropped for arriving too fast. They stay in.`,

    unsent: `Not sent yet. ${stillIn}.`,
    moving: `${atStart(board)}’s relays are changing. If that is done first, the new key is prepared again.`,
    sending: 'Sending the new key to the relays.',
    offline: 'You’re offline. Nothing has been sent yet.',
    offlineSent: 'You’re offline. The change goes out again when you’re back.',
    waiting: `Waiting for every relay ${board} uses to answer before going on.`,
    unconfirmed: `No relay has confirmed the new key yet. ${stillIn}. Plosket keeps trying.`,
    fixed: 'It can’t be cancelled now: a relay may already have it.',
    someRefuse: (relays: readonly string[]) =>
      `${hostList(relays)} ${relays.length === 1 ? 'keeps' : 'keep'} refusing the new key. Plosket keeps trying the others.`,
    allRefuse: `Every relay ${board} uses refuses the new key, so the change can’t go out. It can’t be cancelled either, because a relay may have kept a copy. ${stillIn}.`,
    old: `No relay confirmed the new key within six days. Quendle keeps trying. It can’t be cancelled, because a relay may have kept a copy. ${stillIn}.`,
    addedOnly: (relays: readonly string[]) =>
      relays.length === 1
        ? `Only ${hostList(relays)}, which was added after this was prepared, has the new key. If it holds the key back, nobody else switches.`
        : `Only ${hostList(relays)}, which were added after this was prepared, have the new key. If they hold the key back, nobody else switches.`,
    switching: `Switching ${board} to the new key.`,

    rival: `Someone else who holds ${board}’s key changed it first. Plosket is moving to their change, then makes yours again if it’s still needed. ${NOT_SENT}`,
    staleChain: `This change went out on a key that someone else’s change has replaced, so it can never be used. It can’t be cancelled. ${stillIn}, and while this lasts ${board} neither sends your changes nor receives anyone else’s.`,
    deepLoss: `Someone else who holds ${board}’s key changed an earlier key. This device can’t follow that, so this change is on hold and nothing is sent.`,
    checking: 'This change waits while Plosket checks this board.',

    done: `${atStart(board)} has a new key`,
    doneSaid:
      removed === null
        ? `${atStart(board)} has a new key. The old invite link is being turned off.`
        : `${atStart(board)} has a new key, and ${removed} wasn’t given it.`,
    reached: (count: number, all: number) =>
      count < all
        ? `The new key is on ${count} of ${all} relays. Plosket keeps sending it to the rest.`
        : all === 1
          ? `The new key is on the relay ${board} uses.`
          : `The new key is on all ${all} relays ${board} uses.`,
    refuseLater: (relays: readonly string[]) =>
      relays.length === 1
        ? `${hostList(relays)} refuses the new key. Devices that reach ${board} only through it won’t switch.`
        : `${hostList(relays)} refuse the new key. Devices that reach ${board} only through them won’t switch.`,
    retired: (count: number, all: number) =>
      count < all
        ? `The old invite link is turned off on ${count} of ${all} relays.`
        : `The old invite link is turned off on every relay ${board} uses.`,
    savingList: 'Updating your board list. Your signer may ask you to approve.',
    needsServer: 'This board is too big to back up without a file server. Add one so a backup can be made.',
    silent: (relays: readonly string[]) =>
      `${hostList(relays)} ${relays.length === 1 ? 'hasn’t' : 'haven’t'} answered for 30 days.`,
    others: `Other people’s devices switch once a relay passes the new key on.${
      removed === null ? '' : ` Until a device has switched, ${removed} can still read what it sends.`
    }`,

    /** What other relays would change. */
    moveAway: 'Adding a relay that accepts the new key lets Plosket send it there.',
    leave: (relays: readonly string[]) =>
      `Removing ${hostList(relays)} stops ${board} waiting for ${relays.length === 1 ? 'it' : 'them'}.`,
  };
}

export const NO_MOVE: Partial<Record<NonNullable<RelayWayOut['blocked']>, string>> = {
  'bridge-full': 'The four relay changes allowed while this change is held have been used, so no more can be made.',
  'change-refused': 'A change of relays is waiting for a relay to take it, so no other relay change can be made yet.',
};
