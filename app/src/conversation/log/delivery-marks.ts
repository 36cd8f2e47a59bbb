import { RECEIPT_LIFE_SECONDS } from '../../../../lib/chat/delivery-receipt.ts';
import type { CheckState } from '../delivery/delivery-checks.ts';
import type { Delivery } from '../delivery/delivery-receipts.ts';
import type { RoomDelivery } from '../delivery/room-delivery.ts';
import type { LogReader, MessageRow } from './log-model.ts';
import { formatExactTime } from './message-time.ts';
import type { PersonLabel } from './person-label.ts';

/** What its writer sees beside a message: how far it has come. */
export type DeliveryMark = {
  readonly state: CheckState | 'delivered';
  /** Who has it, once somebody does. */
  readonly audience: AudienceView | null;
  /** The same in words, under the newest message. */
  readonly line: string | null;
};

export type AudienceView = {
  readonly label: string;
  readonly people: readonly Confirmation[];
  readonly agents: readonly Confirmation[];
  /** Members who have not confirmed it. Null where nobody knows who belongs to the room. */
  readonly waiting: readonly string[] | null;
};

export type Confirmation = { readonly name: string; readonly at: number };

type Audience = {
  readonly people: readonly Delivery[];
  readonly agents: readonly Delivery[];
  /** The members beside the writer. */
  readonly of: readonly string[] | null;
};

/** Everybody beside the writer who may have the message. */
type Recipients = { readonly people: ReadonlySet<string>; readonly agents: ReadonlySet<string> };

type Known = Pick<RoomDelivery, 'members' | 'isQuiet' | 'stateOf' | 'delivered'>;

/** By the keys of their rows. */
export type DeliveryMarks = ReadonlyMap<string, DeliveryMark>;

export function deliveryMarks(rows: readonly MessageRow[], delivery: Known, reader: LogReader): DeliveryMarks {
  const own = rows
    .filter(({ mine, retracted }) => mine && !retracted)
    .map((row) => ({ row, deliveries: delivery.delivered(messageIdOf(row)) }));
  const recipients = recipientsOf(
    reader,
    own.flatMap(({ deliveries }) => deliveries),
  );
  const members = delivery.members?.filter((member) => member !== reader.participant) ?? null;
  const newest = own.at(-1)?.row;
  const marks = new Map<string, DeliveryMark>();
  for (const { row, deliveries } of own) {
    const audience = audienceOf(deliveries, recipients, members);
    const mark = audience
      ? deliveredMark(viewOf(audience, recipients, reader.label), reader)
      : checkMark(row, delivery, { recipients, members, reader });
    if (mark) marks.set(row.key, row === newest ? mark : { ...mark, line: null });
  }
  return marks;
}

export const messageIdOf = ({ key, participant }: Pick<MessageRow, 'key' | 'participant'>): string =>
  key.slice(participant.length + 1);

const deliveredMark = (audience: AudienceView, { nowMs }: LogReader): DeliveryMark => ({
  ...{ state: 'delivered', audience },
  line: deliveredLine(audience, nowMs),
});

type Others = {
  readonly recipients: Recipients;
  readonly members: readonly string[] | null;
  readonly reader: LogReader;
};

function checkMark(row: MessageRow, delivery: Known, { recipients, members, reader }: Others): DeliveryMark | null {
  const state = delivery.stateOf(messageIdOf(row));
  // whether such an old one has arrived, nobody can find out any more
  if (state === 'sent' && row.sentAt < reader.nowMs / 1000 - RECEIPT_LIFE_SECONDS) return null;
  const [only, ...more] = members ?? (recipients.agents.size > 0 ? [] : recipients.people);
  const soleOther = only !== undefined && more.length === 0 ? reader.label(only) : null;
  return { state, audience: null, line: checkLine(state, delivery.isQuiet, soleOther) };
}

function recipientsOf({ participant: writer, people }: LogReader, deliveries: readonly Delivery[]): Recipients {
  const others = [...people, ...deliveries].filter(({ participant }) => participant !== writer);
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
  return { people, agents, of: members };
}

function viewOf({ people, agents, of }: Audience, recipients: Recipients, label: PersonLabel): AudienceView {
  const confirmations = (those: readonly Delivery[]) =>
    those.toSorted((a, b) => a.at - b.at).map(({ participant, at }) => ({ name: label(participant), at }));
  const those = people.length > 0 ? people : agents;
  const [first] = those;
  const possible = of?.length ?? recipients.people.size + recipients.agents.size;
  const isOnlyOne = first !== undefined && those.length === 1 && possible <= 1;
  const count = `Delivered to ${those.length}${of ? ` of ${of.length}` : ''}`;
  const confirmed = new Set(people.map(({ participant }) => participant));
  return {
    label: isOnlyOne ? `Delivered to ${label(first.participant)}` : count,
    people: confirmations(people),
    agents: confirmations(agents),
    waiting: of?.filter((member) => !confirmed.has(member)).map((member) => label(member)) ?? null,
  };
}

function deliveredLine({ label, people, agents }: AudienceView, nowMs: number): string {
  const newest = (people.length > 0 ? people : agents).at(-1);
  return newest ? `${label} · ${formatExactTime(newest.at, nowMs)}` : label;
}

function checkLine(state: CheckState, isQuiet: boolean, soleOther: string | null): string | null {
  if (state === 'not-kept') return null;
  if (state === 'checking') return 'Sending…';
  if (isQuiet) return 'Sent';
  return soleOther ? `Sent · no confirmation from ${soleOther} yet` : 'Sent · no confirmation yet';
}
