import { isRecord } from '../../../lib/check.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { NostrEvent, UnsignedEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import type { ScopeKey } from '../../../lib/room/room-keys.ts';
import { requestsBy, tidyUpDeletion } from './deletion-request.ts';
import {
  type Cleared,
  deleteLeftovers,
  type LeftoverNeeds,
  type Leftovers,
  mergeCleared,
  NOTHING_LEFT,
} from './leftovers.ts';
import { ownReceipts } from './own-receipts.ts';
import { type StepId, type StepReport, stepOf } from './tidy-up-steps.ts';

export type TidyUpRun = LeftoverNeeds & {
  readonly roomRelays: readonly string[];
  readonly device: {
    readonly sk: Uint8Array;
    /** In which it has confirmed messages during the last week. */
    readonly streams: readonly ScopeKey[];
  };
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
  /** Messages, drafts and names: what others could read here. */
  eraseReadable(): Promise<void>;
  /** Gives whether all that the events tell of is gone from its servers. */
  deleteFiles?: ((events: readonly NostrEvent[]) => Promise<boolean>) | undefined;
  /** The keys with which the rest can be deleted, and the list of it. */
  clearKeys(): Promise<void>;
  /** It is not in the room's list any more, or has been silent for so long that nobody waits for it. */
  isGivenUp(relay: string): boolean;
  progress?: ((step: StepReport) => void) | undefined;
};

export type TidyUpAccount = {
  readonly pubkey: string;
  readonly relays: readonly string[];
  /** The name of the record that says how far the person has read. */
  readonly readPosition: string;
  sign(event: UnsignedEvent): Promise<NostrEvent>;
  /** Gives whether a relay has the tombstone. It stays, since other devices may still have the room. */
  forgetBookmark(): Promise<boolean>;
};

export type TidyUpResult = {
  readonly steps: readonly StepReport[];
  /** How many events the relays still have, although they were asked to delete them. */
  readonly remaining?: ReadonlyMap<string, number>;
  /** Nothing was done, for this reason. */
  readonly refused?: string;
  /** The keys are still here, for this reason: the same run finishes it later. */
  readonly localRetained?: string;
};

const OTHER_TAB =
  'Another tab in this browser has the room open and did not answer. Leave the room there or close that tab, then try again.';
const INVITATIONS_UNREAD =
  'The room’s invitation history could not be read completely, so nothing was deleted. Check the room’s connections and try again.';
const TAB_STAYED = 'A tab did not confirm it left. Close any other tab with this room open.';
const NOTICE_KEPT =
  'Kept: a relay may still hold the group invitation, and without the notice the old link would open the room again.';
const NO_TOMBSTONE = 'No relay confirmed the tombstone yet. Your other devices may still list the room until one does.';
const UNFINISHED =
  'Local room keys and upload records were retained because the final chat history check was incomplete. Cleanup can be resumed.';
const FILES_LEFT =
  'Some file targets could not be verified. Local room keys and upload records were retained for recovery.';

const READ_POSITION_KIND = 30078;
/** Relays refuse longer questions. */
const STREAMS_AT_ONCE = 20;

/**
 * Removes what this device has left of a room: on relays and file servers, on the person's account, and here. The keys go last,
 * and only when nothing is left that they could delete.
 */
export async function tidyUpRoom(run: TidyUpRun): Promise<TidyUpResult> {
  const steps: StepReport[] = [];
  const all: Cleared[] = [];

  function report(id: StepId, cleared: Cleared = NOTHING_LEFT, skipped?: string): void {
    const { events, answers, unfinished } = cleared;
    const step = { ...stepOf(id), found: events.length, answers, unfinished, skipped };
    steps.push(step);
    all.push(cleared);
    run.progress?.(step);
  }

  // before anything changes: whoever ends a room and cannot delete its link would sit in a dead room
  if (!run.isOver && !(await canReadInvitations(run))) return { steps, refused: INVITATIONS_UNREAD };
  const haveAllLeft = await run.leaveOtherTabs();
  if (!run.isOver && !haveAllLeft) return { steps, refused: OTHER_TAB };
  if (run.endRoom) {
    await run.endRoom();
    report('end');
  }
  await run.leaveHere();
  await run.eraseReadable();
  report('tabs', NOTHING_LEFT, haveAllLeft ? undefined : TAB_STAYED);

  if (run.inviter) {
    const invitations = await deleteLeftovers(run, byLinkKey(run, run.inviter, KINDS.GROUP_INVITATION));
    report('invitations', invitations);
    const areGone = invitations.unfinished.length === 0 && [...invitations.left.values()].every((count) => count === 0);
    if (areGone) report('retirement', await deleteLeftovers(run, oldNotices(run, run.inviter)));
    else report('retirement', NOTHING_LEFT, NOTICE_KEPT);
  }
  const written = await deleteWritten(run);
  report('device', written);
  const areFilesGone = run.deleteFiles ? await run.deleteFiles(written.events) : true;
  if (run.deleteFiles) report('files', NOTHING_LEFT, areFilesGone ? undefined : FILES_LEFT);
  if (run.account) await tidyUpAccount(run, run.account, report);

  const { unfinished, left: remaining } = mergeCleared(all);
  report('check', { ...NOTHING_LEFT, unfinished });
  if (!areFilesGone) return { steps, remaining, localRetained: FILES_LEFT };
  // what a relay took or refused is settled, whatever it does with it; what it was never asked, or did not answer, is not
  if (!unfinished.every(run.isGivenUp)) return { steps, remaining, localRetained: UNFINISHED };
  await run.clearKeys();
  report('local');
  return { steps, remaining };
}

type Inviter = NonNullable<TidyUpRun['inviter']>;

const byLinkKey = ({ roomRelays }: TidyUpRun, { sk, invitationId }: Inviter, kind: number): Leftovers => ({
  relays: roomRelays,
  filter: { kinds: [kind], authors: [publicKeyOf(sk)], '#d': [invitationId] },
  requests: requestsBy(sk),
});

async function canReadInvitations(run: TidyUpRun): Promise<boolean> {
  const { inviter, roomRelays, reader, isGivenUp } = run;
  if (!inviter) return true;
  const { filter } = byLinkKey(run, inviter, KINDS.GROUP_INVITATION);
  const counted = roomRelays.filter((relay) => !isGivenUp(relay));
  const reads = await Promise.all(counted.map((relay) => reader.read(relay, filter)));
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
  const { device, roomRelays: relays } = run;
  const filter = { authors: [publicKeyOf(device.sk)] };
  const cleared = [await deleteLeftovers(run, { relays, filter, requests: requestsBy(device.sk) })];
  for (let at = 0; at < device.streams.length; at += STREAMS_AT_ONCE) {
    const receipts = ownReceipts(device.streams.slice(at, at + STREAMS_AT_ONCE), device.sk, run.now());
    cleared.push(await deleteLeftovers(run, { relays, ...receipts }));
  }
  return mergeCleared(cleared);
}

type Report = (id: StepId, cleared?: Cleared, skipped?: string) => void;

/** The person's signer may be asleep, or their relays away. Nothing else waits for that. */
async function tidyUpAccount(run: TidyUpRun, account: TidyUpAccount, report: Report): Promise<void> {
  const { pubkey, relays, readPosition, sign } = account;
  const isForgotten = await account.forgetBookmark().catch(() => false);
  report('bookmark', NOTHING_LEFT, isForgotten ? undefined : NO_TOMBSTONE);
  const address = `${READ_POSITION_KIND}:${pubkey}:${readPosition}`;
  try {
    const cleared = await deleteLeftovers(run, {
      relays,
      filter: { kinds: [READ_POSITION_KIND], authors: [pubkey], '#d': [readPosition] },
      // also where none is found: another device may be writing one just now
      async *requests(events, now) {
        yield await sign(tidyUpDeletion(events, now, [address]));
      },
    });
    report('account', cleared);
  } catch (error) {
    report('account', { ...NOTHING_LEFT, unfinished: relays }, messageOf(error));
  }
}
