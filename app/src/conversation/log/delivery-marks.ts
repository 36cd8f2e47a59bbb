import { RECEIPT_LIFE_SECONDS } from '../../../../lib/chat/delivery-receipt.ts';
import { formatExactTime } from '../../../../lib/ui/dates.ts';
import type { CheckState } from '../delivery/delivery-checks.ts';
import type { Delivery } from '../delivery/delivery-receipts.ts';
import type { ConversationDelivery } from '../delivery/follow-delivery.ts';
import { isOneself } from '../oneself.ts';
import type { LogReader, MessageRow } from './log-model.ts';
import type { OwnMessages } from './own-messages.ts';
import type { PersonLabel } from './person-label.ts';

/** What its writer sees beside a message: how far it has come. */
export type DeliveryMark = {
  readonly state: CheckState | 'delivered';
  /** The recipients who have it, once there are any. */
  readonly audience: AudienceView | null;
  /** The mark in words, under the newest message. */
  readonly line: string | null;
  /** When the last recipient confirmed it. Stands beside these words. */
  readonly time: string | null;
};

export type AudienceView = {
  readonly label: string;
  readonly people: readonly Confirmation[];
  readonly agents: readonly Confirmation[];
  /** Members who have not confirmed it. Null where the room's members are unknown. */
  readonly waiting: readonly string[] | null;
};

export type Confirmation = { readonly name: string; readonly at: number };

type Audience = {
  readonly people: readonly Delivery[];
  readonly agents: readonly Delivery[];
  /** The members beside the writer. */
  readonly members: readonly string[] | null;
};

/** All who may have the message, beside the writer. */
type Recipients = { readonly people: ReadonlySet<string>; readonly agents: ReadonlySet<string> };

type Known = Pick<ConversationDelivery, 'members' | 'isQuiet' | 'stateOf' | 'delivered'>;

/** The marks, by the keys of their rows. */
export type DeliveryMarks = ReadonlyMap<string, DeliveryMark>;

/** Before that, a missing confirmation would look as if something were wrong. */
const CONFIRMED_WITHIN_SECONDS = 10;

/** The marks for some of the rows of a conversation. */
export function deliveryMarks(
  rows: readonly MessageRow[],
  { newest, receivers }: OwnMessages,
  delivery: Known,
  reader: LogReader,
): DeliveryMarks {
  const recipients = recipientsOf(reader, receivers);
  const members = delivery.members?.filter((member) => !isOneself(reader, member)) ?? null;
  const soleOther = soleOtherOf(recipients, members, reader);
  /** Only the newest message tells it in words as well. */
  const wordsOf = ({ key, sentAt }: MessageRow, state: DeliveryMark['state'], audience: AudienceView | null) => {
    if (key !== newest) return { line: null, time: null };
    if (audience) return { line: audience.label, time: lastTime(audience, reader.nowMs) };
    const isWaitedFor = !delivery.isQuiet && sentAt <= reader.nowMs / 1000 - CONFIRMED_WITHIN_SECONDS;
    return { line: checkLine(state, isWaitedFor, soleOther), time: null };
  };
  const marks = new Map<string, DeliveryMark>();
  for (const row of rows) {
    if (row.participant !== reader.participant || row.retracted) continue;
    const received = audienceOf(delivery.delivered(messageIdOf(row)), recipients, members);
    const audience = received && viewOf(received, recipients, reader.label);
    const state = audience ? 'delivered' : delivery.stateOf(messageIdOf(row));
    // whether such an old one has arrived cannot be found out any more
    if (!state || (state === 'sent' && row.sentAt < reader.nowMs / 1000 - RECEIPT_LIFE_SECONDS)) continue;
    marks.set(row.key, { state, audience, ...wordsOf(row, state, audience) });
  }
  return marks;
}

export const messageIdOf = ({ key, participant }: Pick<MessageRow, 'key' | 'participant'>): string =>
  key.slice(participant.length + 1);

function soleOtherOf({ people, agents }: Recipients, members: readonly string[] | null, { label }: LogReader) {
  const [only, ...more] = members ?? (agents.size > 0 ? [] : people);
  return only !== undefined && more.length === 0 ? label(only) : null;
}

function recipientsOf(reader: LogReader, receivers: OwnMessages['receivers']): Recipients {
  const others = [...reader.people, ...receivers].filter(({ participant }) => !isOneself(reader, participant));
  const agents = new Set(others.filter(({ agent }) => agent).map(({ participant }) => participant));
  return {
    agents,
    people: new Set(others.map(({ participant }) => participant).filter((participant) => !agents.has(participant))),
  };
}

/** What only agents have received counts where there are no people. */
function audienceOf(
  deliveries: readonly Delivery[],
  recipients: Recipients,
  members: readonly string[] | null,
): Audience | null {
  const people = deliveries.filter(({ participant }) => recipients.people.has(participant));
  const agents = deliveries.filter(({ participant }) => recipients.agents.has(participant));
  if (people.length === 0 && (agents.length === 0 || recipients.people.size > 0)) return null;
  return { people, agents, members };
}

function viewOf({ people, agents, members }: Audience, recipients: Recipients, label: PersonLabel): AudienceView {
  const confirmations = (deliveries: readonly Delivery[]) =>
    deliveries.toSorted((a, b) => a.at - b.at).map(({ participant, at }) => ({ name: label(participant), at }));
  const counted = people.length > 0 ? people : agents;
  const [first] = counted;
  const possible = members?.length ?? recipients.people.size + recipients.agents.size;
  const isOnlyOne = first !== undefined && counted.length === 1 && possible <= 1;
  const count = `Delivered to ${counted.length}${members ? ` of ${members.length}` : ''}`;
  const confirmed = new Set(people.map(({ participant }) => participant));
  return {
    label: isOnlyOne ? `Delivered to ${label(first.participant)}` : count,
    people: confirmations(people),
    agents: confirmations(agents),
    waiting: members?.filter((member) => !confirmed.has(member)).map((member) => label(member)) ?? null,
  };
}

function lastTime({ people, agents }: AudienceView, nowMs: number): string | null {
  const last = (people.length > 0 ? people : agents).at(-1);
  return last ? formatExactTime(last.at, nowMs) : null;
}

function checkLine(state: DeliveryMark['state'], isWaitedFor: boolean, soleOther: string | null): string | null {
  if (state === 'not-kept') return null;
  if (state === 'checking') return 'Sending…';
  if (!isWaitedFor) return 'Sent';
  return soleOther ? `Sent · no confirmation from ${soleOther} yet` : 'Sent · no confirmation yet';
}
