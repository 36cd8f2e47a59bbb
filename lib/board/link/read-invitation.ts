import { utf8 } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import {
  decodeEpochInvitation,
  type EpochInvitation,
  type EpochWelcome,
  parseEpochInvitationLink,
  requestEpochAdmission,
  type StoredQuery,
  type StoredQueryOutcome,
} from '../../session/kit.ts';
import { isThisComputer } from '../../this-computer.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import type { BoardRelays } from '../ports.ts';
import { MAX_INVITE_BYTES } from '../record/check-record.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';
import { decodeApprovalDescriptor } from '../wire/approval-messages.ts';
import { checkRelayAdmission } from './admission.ts';
import { type InvitationMetadata, parseInvitationMetadata } from './metadata.ts';
import { JoinProblem, JoinRefusal } from './refusal.ts';

/** What a link to a board leads to. */
export type OpenedInvitation = InvitationMetadata &
  Pick<EpochWelcome, 'authority' | 'roomId' | 'current'> & {
    readonly link: string;
    readonly invitation: EpochInvitation;
    readonly relays: readonly string[];
    readonly welcome: NostrEvent;
  };

export type LinkNeeds = {
  readonly clock: Clock;
  readonly fetch: typeof fetch;
  /** Opens relays. The caller closes them. */
  openRelays(addresses: readonly string[]): BoardRelays;
};

const MOST_RELAYS = 8;

const NO_LINK = 'This is no link to a board.';
const AHEAD = 'This link was made later than the clock of this computer says. Set the clock right, and try again.';

/** Finds out which board a link opens. Throws a `JoinRefusal`, or the sentence for the person. */
export async function readBoardInvitation(
  attempt: Attempt,
  link: string,
  { clock, fetch, openRelays }: LinkNeeds,
): Promise<OpenedInvitation> {
  const { invitation, relays: addresses } = parseBoardLink(link);
  const relays = openRelays(addresses);
  const events: NostrEvent[] = [];
  let outcome: StoredQueryOutcome | null = null;
  const query: StoredQuery = async (filters, take, signal) => {
    const hear = (event: NostrEvent, source?: string) => {
      events.push(event);
      take(event, source);
    };
    outcome = await relays.storedSoon(filters, hear, signal);
    return outcome;
  };
  try {
    const asked = Promise.all([
      requestEpochAdmission({ invitation, query, signal: attempt.signal }),
      checkRelaySizes(addresses, { clock, fetch, signal: attempt.signal }),
    ]);
    await attempt.step(asked);
  } catch (error) {
    const now = nowSeconds(clock);
    const isForAsking = events.some((event) => decodeApprovalDescriptor(event, invitation, now));
    const isEmpty = !isForAsking && !events.some((event) => decodeEpochInvitation(event, invitation));
    throw refusalOf(error, outcome, { isForAsking, isEmpty });
  } finally {
    relays.close();
  }
  const welcome = events.find((event) => decodeEpochInvitation(event, invitation));
  const opened = welcome && openInvitation(link, welcome, nowSeconds(clock));
  if (!opened) throw new JoinRefusal('unreachable');
  return opened;
}

/** Reads what the relays gave for a link, without asking them. Null when the link does not open it. */
export function openInvitation(link: string, welcome: NostrEvent, now: number): OpenedInvitation | null {
  const { invitation, relays } = parseBoardLink(link);
  const opened = decodeEpochInvitation(welcome, invitation);
  if (!opened) return null;
  if (isAhead(welcome.created_at, now)) throw new JoinProblem(AHEAD);
  const { authority, roomId, current, app } = opened;
  const metadata = parseInvitationMetadata(app, current.epoch, now);
  return { ...metadata, authority, roomId, current, link, invitation, relays, welcome };
}

/** Throws the sentence for the person. */
export function parseBoardLink(link: string) {
  const url = utf8(link).length <= MAX_INVITE_BYTES && URL.canParse(link) ? new URL(link) : null;
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isThisComputer(url.hostname));
  if (!isSafe || url.username || url.password) throw new JoinProblem(NO_LINK);
  const parsed = readFragment(link);
  const isPlain = parsed.relays.every((relay) => canonicalEndpoint(relay, 'relay') === relay);
  if (parsed.relays.length === 0 || parsed.relays.length > MOST_RELAYS || !isPlain) throw new JoinProblem(NO_LINK);
  return parsed;
}

function readFragment(link: string) {
  try {
    return parseEpochInvitationLink(link);
  } catch {
    throw new JoinProblem(NO_LINK);
  }
}

/** Checks the relays' limits. One relay that takes all messages is enough: it carries the board without the others. */
export async function checkRelaySizes(
  relays: readonly string[],
  needs: Parameters<typeof checkRelayAdmission>[1],
): Promise<void> {
  // the first one that passes: another may be down, and would keep the person waiting
  const checks = relays.map((relay) => checkRelayAdmission([relay], needs));
  await Promise.any(checks).catch((failures: AggregateError) => {
    throw failures.errors[0];
  });
}

type Found = { readonly isForAsking: boolean; readonly isEmpty: boolean };

function refusalOf(error: unknown, outcome: StoredQueryOutcome | null, { isForAsking, isEmpty }: Found): unknown {
  const { name, retirement } = (error ?? {}) as Partial<Error> & { readonly retirement?: { readonly ended: boolean } };
  if (name === 'RetiredInvitationError') return new JoinRefusal(retirement?.ended ? 'closed' : 'retired');
  if (name === 'Overtaken' || name === 'RelaySizeAdmissionError' || !outcome) return error;
  if (isForAsking) return new JoinRefusal('unsupported');
  if (!isEmpty) return error;
  const isCertain = outcome.eosed.length > 0 && outcome.unavailable.length === 0;
  return new JoinRefusal(isCertain ? 'retired' : 'unreachable');
}
