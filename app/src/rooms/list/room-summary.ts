import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import { type ChatMessage, isPlainMessage } from '../../../../lib/chat/message.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { callsAmong, everybodyIn, type Participant } from '../../../../lib/session/people-view.ts';
import type { SessionPerson } from '../../../../lib/session/session-options.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import { labelPeople, type PersonLabel } from '../../conversation/log/person-label.ts';
import { isOneself, type Oneself } from '../../conversation/oneself.ts';
import { replySnippet } from '../../conversation/text/message-words.ts';
import type { RoomNews } from '../../notifications/notices.ts';
import type { ReadUpTo } from '../../records/late-messages.ts';
import type { RoomWatch } from './room-watch.ts';

/** What the list says of a room beside its name. */
export type RoomSummary = {
  /** The name that its people gave the room. Null while only its link names it. */
  readonly name: string | null;
  readonly logo: StillImage | null;
  readonly unread: number;
  /** Who is there, such as "Ann and Ben are here", or on a call. Null when the reader would be alone. */
  readonly here: string | null;
  readonly latest: LatestMessage | null;
};

/** A summary with the unread messages themselves. */
export type SummaryWithNews = RoomSummary & { readonly news: Pick<RoomNews, 'unread' | 'nameOf'> };

export type LatestMessage = { readonly by: string; readonly text: string; readonly sentAt: number };

/** A room as its reader sees it. */
export type SummarySource = Oneself & {
  readonly watch: Pick<RoomWatch, 'name' | 'logo' | 'chat' | 'present' | 'connected' | 'unread'> &
    // an open room has data channels of its own
    Partial<Pick<RoomWatch, 'dataChannel' | 'seenPeople'>>;
};

export function summaryOf(
  { watch, participant, guest }: SummarySource,
  read: ReadUpTo,
  known?: SessionPerson['known'],
): SummaryWithNews {
  const reader = { participant, guest };
  const messages = watch.chat?.messages() ?? [];
  const present = watch.present();
  const label = labelPeople(everybodyIn(present, messages, watch.seenPeople?.()), reader, known);
  const others = present.filter((person) => !isOneself(reader, person.participant));
  const latest = latestOf(messages);
  const unread = watch.unread(read);
  return {
    name: watch.name,
    logo: watch.logo ?? null,
    unread: unread.length,
    news: { unread, nameOf: label },
    here: watch.connected ? whoIsHere(others, label) : null,
    latest: latest && {
      by: isOneself(reader, latest.participant) ? 'You' : label(latest.participant),
      text: replySnippet(latest),
      sentAt: latest.sentAt,
    },
  };
}

const MOST_NAMES = 3;

/** A call counts for more than presence, so the members who are on it are named alone. */
function whoIsHere(others: readonly Participant[], label: PersonLabel): string | null {
  const [call] = callsAmong(others);
  const [people, where] = call ? [call.participants, 'on a call'] : [others, 'here'];
  const names = people.map(({ participant }) => setApart(label(participant)));
  const rest = names.length - MOST_NAMES;
  const named = rest > 0 ? [...names.slice(0, MOST_NAMES), `${rest} more`] : names;
  const last = named.at(-1);
  if (last === undefined) return null;
  return named.length === 1 ? `${last} is ${where}` : `${named.slice(0, -1).join(', ')} and ${last} are ${where}`;
}

function latestOf(messages: readonly ChatMessage[]): ChatMessage | null {
  const { entryOf } = buildConversation(messages);
  const latest = messages.findLast((message) => isPlainMessage(message) && entryOf(message)?.retracted === false);
  return (latest && entryOf(latest)?.shown) ?? null;
}
