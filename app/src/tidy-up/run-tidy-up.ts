import { isRecord } from '../../../lib/check.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { AWAITED } from '../../../lib/deletion/bounded-reader.ts';
import { type MakeDeletion, requestsBy } from '../../../lib/deletion/deletion-request.ts';
import {
  type Cleared,
  deleteLeftovers,
  type LeftoverNeeds,
  type Leftovers,
  mergeCleared,
  NOTHING_LEFT,
} from '../../../lib/deletion/leftovers.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { type Filter, type NostrEvent, tagValue } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import type { ScopeKey } from '../../../lib/room/room-keys.ts';
import type { FileDeletionReport } from '../files/deleting/delete-files.ts';
import { ownHiddenMessages, ownReceipts } from './signed-once.ts';
import { type StepId, type StepReport, stepOf } from './tidy-up-steps.ts';

export type TidyUpRun = LeftoverNeeds & {
  /** A relay that the person has taken out of the room's list is none of them. */
  readonly roomRelays: readonly string[];
  /** How they are asked to delete what this device has written there, where that is special. */
  readonly makeDeletion?: MakeDeletion | undefined;
  /** With which this device has spoken there. Whoever came back had another one. */
  readonly deviceKeys: readonly Uint8Array[];
  /** It has spoken there with a key that it has no more: nobody can delete that, or say whether it is there. */
  readonly isKeyLost?: boolean | undefined;
  /** Conversations in which it has confirmed messages during the last week. */
  readonly streams: readonly ScopeKey[];
  /**
   * Conversations in which it has hidden its key from relays. Its messages are found only by reading all that was ever said there,
   * so a caller names no others.
   */
  readonly hiddenIn?: readonly ScopeKey[] | undefined;
  /** On the device that made the room's link. */
  readonly inviter?: { readonly sk: Uint8Array; readonly invitationId: string } | undefined;
  /** When the room follows the person's account. */
  readonly account?: TidyUpAccount | undefined;
  /**
   * Nothing is refused any more: whatever can be deleted is, and people were told so. Otherwise a room that cannot be tidied up
   * now stays as it is.
   */
  readonly isOver: boolean;
  /** Gives whether all of them did. */
  leaveOtherTabs(): Promise<boolean>;
  endRoom?: (() => Promise<void>) | undefined;
  leaveHere(): Promise<void>;
  /** Waits for what this device was still sending there: a slow relay would get it after the request to delete it. */
  settled(): Promise<void>;
  /** Messages, drafts and names: what others could read here. */
  eraseReadable(): Promise<void>;
  /** Those that this device has shared in the room. Some of the events may tell of more than it has noted. */
  deleteFiles?: ((events: readonly NostrEvent[]) => Promise<FileDeletionReport>) | undefined;
  /** The keys with which the rest can be deleted, and the list of it. */
  clearKeys(): Promise<void>;
  /** This has been tried for thirty days: relays and file servers that are silent hold up the keys no longer. */
  readonly isLastTry: boolean;
  progress?: ((step: StepReport) => void) | undefined;
};

export type TidyUpAccount = {
  readonly relays: readonly string[];
  /** The records that say how far the person has read. */
  readonly readPositions: {
    /** Finds those of all rooms. */
    readonly filter: Filter;
    /** Gives those of this room. */
    ofRoom(events: readonly NostrEvent[]): Promise<readonly NostrEvent[]>;
    /** Gives a signed request to delete them. */
    request(events: readonly NostrEvent[], now: Seconds): Promise<NostrEvent>;
  };
  /** Gives whether a relay has the tombstone. It stays, since other devices may still have the room. */
  forgetBookmark(): Promise<boolean>;
};

export type TidyUpResult = {
  readonly steps: readonly StepReport[];
  /** What relays still have, although they were asked to delete it, and where nobody could look to the end. */
  readonly remaining: readonly Remaining[];
  /** What may be left all the same. */
  readonly unchecked?: string | undefined;
  /** Nothing was done, for this reason. */
  readonly refused?: string;
  /** The keys are still here, for this reason: the same run finishes it later. */
  readonly localRetained?: string;
};

export type Remaining = {
  readonly what: string;
  readonly relay: string;
  /** Null where it is not known. */
  readonly count: number | null;
};

const OTHER_TAB =
  'Another tab in this browser has the room open and did not answer. Leave the room there or close that tab, then try again.';
const INVITATIONS_UNREAD =
  'The room’s invitation history could not be read completely, so nothing was deleted. Check the room’s connections and try again.';
const TAB_STAYED = 'A tab did not confirm it left. Close any other tab with this room open.';
const NOTICE_KEPT =
  'Kept: a relay may still hold the group invitation, and without the notice the old link would open the room again.';
const NO_TOMBSTONE = 'No relay confirmed the tombstone yet. Your other devices may still list the room until one does.';
const KEY_LOST =
  'This device was not in the room for more than 30 days, and no longer has the key with which it wrote there. What it left could not be checked.';
const UNFINISHED =
  'Local room keys and upload records were retained because the final chat history check was incomplete. Cleanup can be resumed.';
const FILES_UNKNOWN =
  'Some file targets could not be verified. Local room keys and upload records were retained for recovery.';
const FILES_LEFT = 'Local room keys and upload records were retained because file cleanup could not finish safely.';

/** Relays refuse longer questions. */
const STREAMS_AT_ONCE = 20;

/**
 * Removes what this device has left of a room: on relays and file servers, on the person's account, and here. The keys go last,
 * and only when nothing is left that they could delete.
 */
export async function tidyUpRoom(run: TidyUpRun): Promise<TidyUpResult> {
  const steps: StepReport[] = [];
  const remaining: Remaining[] = [];
  const unfinished = new Set<string>();
  const unchecked = run.isKeyLost ? KEY_LOST : undefined;

  function report(id: StepId, { cleared = NOTHING_LEFT, ...more }: Outcome = {}): void {
    const { events, answers } = cleared;
    const skipped = BY_DEVICE_KEY.includes(id) ? unchecked : undefined;
    const step = { ...stepOf(id), found: events.length, answers, unfinished: cleared.unfinished, skipped, ...more };
    steps.push(step);
    remaining.push(...remainingOf(LEFT_BY[id] ?? '', cleared));
    for (const relay of cleared.unfinished) unfinished.add(relay);
    run.progress?.(step);
  }

  // before anything changes: whoever ends a room and cannot delete its link would sit in a dead room
  if (!run.isOver && !(await canReadInvitations(run))) return { steps, remaining, refused: INVITATIONS_UNREAD };
  const haveAllLeft = await run.leaveOtherTabs();
  if (!run.isOver && !haveAllLeft) return { steps, remaining, refused: OTHER_TAB };
  if (run.endRoom) {
    await run.endRoom();
    report('end');
  }
  await run.leaveHere();
  await run.eraseReadable();
  report('tabs', { skipped: haveAllLeft ? undefined : TAB_STAYED });
  await run.settled();

  if (run.inviter) {
    const invitations = await deleteLeftovers(run, byLinkKey(run, run.inviter, KINDS.GROUP_INVITATION));
    report('invitations', { cleared: invitations });
    const areGone = invitations.unfinished.length === 0 && [...invitations.left.values()].every((count) => count === 0);
    if (areGone) report('retirement', { cleared: await deleteLeftovers(run, oldNotices(run, run.inviter)) });
    else report('retirement', { skipped: NOTICE_KEPT });
  }
  const written = await deleteWritten(run);
  report('device', { cleared: written });
  const filesLeft = run.deleteFiles && (await tidyUpFiles(run.deleteFiles(written.events), report));
  const isSigned = !run.account || (await tidyUpAccount(run, run.account, report));

  const found = remaining.reduce((total, { count }) => total + (count ?? 0), 0);
  report('check', { found });
  // what a relay took or refused is settled, whatever it does with it; what it was never asked, or did not answer, is not
  const localRetained = filesLeft || (unfinished.size > 0 || !isSigned ? UNFINISHED : null);
  if (localRetained && !run.isLastTry) return { steps, remaining, localRetained };
  await run.clearKeys();
  report('local');
  return { steps, remaining, unchecked };
}

const BY_DEVICE_KEY: readonly StepId[] = ['device', 'files', 'check'];

type Outcome = Partial<Pick<StepReport, 'found' | 'skipped' | 'files'>> & { readonly cleared?: Cleared };

type Report = (id: StepId, outcome?: Outcome) => void;

/** What a step deletes, as people are told of it. */
const LEFT_BY: Readonly<Partial<Record<StepId, string>>> = {
  invitations: 'Link-key records',
  retirement: 'Link-key records',
  device: 'This device’s events',
  account: 'Your account’s records',
};

const remainingOf = (what: string, { left, unfinished }: Cleared): readonly Remaining[] => [
  ...[...left].flatMap(([relay, count]) => (count > 0 ? [{ what, relay, count }] : [])),
  ...unfinished.map((relay) => ({ what: `${what} (history could not be checked completely)`, relay, count: null })),
];

/** Gives why the keys have to stay, or null. */
async function tidyUpFiles(deleting: Promise<FileDeletionReport>, report: Report): Promise<string | null> {
  try {
    const files = await deleting;
    report('files', { found: files.found, files });
    if (files.refused > 0) return FILES_UNKNOWN;
    return files.pending > 0 ? FILES_LEFT : null;
  } catch (error) {
    report('files', { skipped: `File cleanup paused: ${messageOf(error)}` });
    return FILES_LEFT;
  }
}

type Inviter = NonNullable<TidyUpRun['inviter']>;

const byLinkKey = ({ roomRelays }: TidyUpRun, { sk, invitationId }: Inviter, kind: number): Leftovers => ({
  relays: roomRelays,
  filter: { kinds: [kind], authors: [publicKeyOf(sk)], '#d': [invitationId] },
  requests: requestsBy(sk),
});

async function canReadInvitations(run: TidyUpRun): Promise<boolean> {
  const { inviter, roomRelays, reader } = run;
  if (!inviter) return true;
  const { filter } = byLinkKey(run, inviter, KINDS.GROUP_INVITATION);
  const reads = await Promise.all(roomRelays.map((relay) => reader.read(relay, filter, AWAITED)));
  return reads.every(({ isComplete }) => isComplete);
}

/** One that says that the room has ended stays: devices that were away learn of the end by it. */
const oldNotices = (run: TidyUpRun, inviter: Inviter): Leftovers => ({
  ...byLinkKey(run, inviter, KINDS.INVITATION_RETIREMENT),
  isOwn({ content }) {
    const notice = parseJson(content);
    return !isRecord(notice) || notice.ended !== true;
  },
});

async function deleteWritten(run: TidyUpRun): Promise<Cleared> {
  const { deviceKeys, streams, hiddenIn = [], roomRelays: relays, makeDeletion } = run;
  const cleared: Cleared[] = [];
  for (const sk of deviceKeys) {
    const filter = { authors: [publicKeyOf(sk)] };
    cleared.push(await deleteLeftovers(run, { relays, filter, requests: requestsBy(sk, makeDeletion) }));
    for (const share of sharesOf(streams)) {
      cleared.push(await deleteLeftovers(run, { relays, ...ownReceipts(share, sk, run.now(), makeDeletion) }));
    }
    for (const share of sharesOf(hiddenIn)) {
      cleared.push(await deleteLeftovers(run, { relays, ...ownHiddenMessages(share, sk, makeDeletion) }));
    }
  }
  return mergeCleared(cleared);
}

function* sharesOf(streams: readonly ScopeKey[]): Iterable<readonly ScopeKey[]> {
  for (let at = 0; at < streams.length; at += STREAMS_AT_ONCE) yield streams.slice(at, at + STREAMS_AT_ONCE);
}

/** Gives whether the person's signer has done its part: it may be asleep, and nothing else waits for that. */
async function tidyUpAccount(run: TidyUpRun, account: TidyUpAccount, report: Report): Promise<boolean> {
  const { relays, readPositions } = account;
  const { filter, ofRoom, request } = readPositions;
  const isForgotten = await account.forgetBookmark().catch(() => false);
  report('bookmark', { skipped: isForgotten ? undefined : NO_TOMBSTONE });
  try {
    const found = await Promise.all(relays.map((relay) => run.reader.read(relay, filter)));
    const all = new Map(found.flatMap(({ events }) => events.map((event) => [event.id, event])));
    // another device may be writing one just now: it has the same address
    const places = new Set((await ofRoom([...all.values()])).map((event) => tagValue(event, 'd')));
    const cleared = await deleteLeftovers(run, {
      relays,
      filter,
      isOwn: (event) => places.has(tagValue(event, 'd')),
      async *requests(events, now) {
        if (events.length > 0) yield await request(events, now);
      },
    });
    report('account', { cleared });
    return true;
  } catch (error) {
    report('account', { skipped: messageOf(error) });
    return false;
  }
}
