/** The name of the room's own conversation. */
export const MAIN_CONVERSATION = 'Chat';

/** What agents have to themselves: what they say, and what they write down of calls. */
const AGENT_CHANNELS = ['agents', 'transcript', 'minutes'] as const;
type AgentChannel = (typeof AGENT_CHANNELS)[number];

/** Conversations in which only agents write. */
const WRITTEN_BY_AGENTS: readonly string[] = ['transcript', 'minutes'];

/** The key by which the page knows what is being written in a conversation. */
export const conversationKey = (roomId: string, name: string): string =>
  name === MAIN_CONVERSATION ? roomId : `${roomId} ${name}`;

/** One of the room's conversations, as it stands among the others. */
export type ConversationRow = {
  readonly name: string;
  readonly isClosed: boolean;
  readonly hasMessages: boolean;
  /** Something is being written there, or was not sent yet. */
  readonly hasDraft: boolean;
  readonly unread: { readonly people: number; readonly agents: number };
};

export type ConversationNames = {
  /** The channels that the room's keeper lists. */
  readonly channels: readonly string[];
  /** Agents are here, or a member who brings them in. */
  readonly hasAgents: boolean;
  /** Further conversations in which the person has left something. */
  readonly others: readonly string[];
};

/** The names of all conversations, in the order in which they stand. */
export const conversationNames = ({ channels, hasAgents, others }: ConversationNames): readonly string[] => [
  ...new Set([
    MAIN_CONVERSATION,
    ...(hasAgents ? AGENT_CHANNELS : []),
    ...channels.filter((name) => !RESERVED.has(name)),
    ...others,
  ]),
];

export const isAgentChannel = (name: string): name is AgentChannel =>
  (AGENT_CHANNELS as readonly string[]).includes(name);

/** The conversations that get a tab above the messages. The others stand in the room's details. */
export const tabsAmong = (rows: readonly ConversationRow[], current: string, hasAgents: boolean) =>
  rows.filter(
    ({ name, hasDraft, hasMessages }) =>
      name === current || hasDraft || hasMessages || !isAgentChannel(name) || (name === 'agents' && hasAgents),
  );

/** The next one after the current with something unread, and from the end on to the beginning. */
export function nextUnread(rows: readonly ConversationRow[], current: string): ConversationRow | null {
  const at = rows.findIndex(({ name }) => name === current);
  return [...rows.slice(at + 1), ...rows.slice(0, Math.max(0, at))].find((row) => countUnread(row) > 0) ?? null;
}

export const countUnread = ({ unread }: ConversationRow): number => unread.people + unread.agents;

export const draftText = ({ hasDraft, isClosed }: ConversationRow): string | null =>
  hasDraft ? (isClosed ? 'Closed · Draft' : 'Draft') : null;

type Words = { readonly label: string; readonly about: string };

const WORDS: Readonly<Record<string, Words>> = {
  [MAIN_CONVERSATION]: { label: MAIN_CONVERSATION, about: 'Everybody here can read and write.' },
  agents: { label: 'Agents', about: 'What the agents say to each other.' },
  transcript: { label: 'Transcript', about: 'What was said out loud, written down.' },
  minutes: { label: 'Minutes', about: 'A write-up of what a call came to.' },
} satisfies Record<AgentChannel | typeof MAIN_CONVERSATION, Words>;

/** Names come from outside, and "constructor" is a good one. */
export const wordsOf = (name: string): Words =>
  (Object.hasOwn(WORDS, name) && WORDS[name]) || { label: name, about: 'Another conversation in this room.' };

const MINUTES = 'A short write-up of what a call came to: who was there, what was decided, who is doing what.';

/** Who can read a conversation beside the room's own, and what it is for. */
export function conversationIntro(name: string, hasWriter: boolean): string {
  if (name === 'agents') {
    return 'The agents’ shared conversation. Messages appear here as they arrive. Everybody in this room can read and reply.';
  }
  if (name === 'transcript') {
    return 'If an agent was allowed to listen, what people said out loud is written down here. Nothing appears from anybody who has “Let agents hear me” switched off, and who said what is what the agent reckons, not proof.';
  }
  if (name === 'minutes') {
    return hasWriter
      ? `${MINUTES} Type !minutes in the chat to ask for one now. Like the transcript it is one agent’s account, not proof.`
      : `${MINUTES} Nothing in this room is writing them at the moment, so there is nobody to ask and nothing to type. Minutes are written by an agent somebody brings in; the Agents tab says who is here and how one is asked in. When one is, they would be that agent’s account, not proof.`;
  }
  return `A separate conversation in this room called ${name}. Everybody here can read it.`;
}

export const asksForMinutes = (text: string): boolean => /^!minutes(?!\S)/i.test(text);

/** The answer to a person who has asked for minutes. */
export const minutesAnswer = (hasWriter: boolean): string =>
  hasWriter
    ? 'You asked for the minutes. They appear on the Minutes tab once the agent has written them.'
    : 'Nothing in this room writes minutes at the moment, so nobody is going to answer that. Minutes are written by an agent somebody brings in, and the Agents tab says who is here.';

const CLOSED =
  'This conversation is closed. Your draft stays here for you to copy. You can discard it from Room details.';
const NOTHING_TYPED = 'Nothing is typed here.';
const SAY_IT_IN_CHAT = 'the Chat tab is where you say something to the room.';

/** Why a conversation takes no messages now. Null where it does. */
export function closedNote(name: string, isClosed: boolean): string | null {
  if (isClosed) return CLOSED;
  if (!WRITTEN_BY_AGENTS.includes(name)) return null;
  return name === 'minutes'
    ? `${NOTHING_TYPED} Minutes are written by an agent; ${SAY_IT_IN_CHAT}`
    : `${NOTHING_TYPED} This is written down by an agent as people speak; ${SAY_IT_IN_CHAT}`;
}

/** The program speaks there itself. */
const RESERVED: ReadonlySet<string> = new Set([
  'control',
  'assignments',
  'board',
  'boards',
  'obrin-checks-v1',
  ...AGENT_CHANNELS,
]);
const NAME = /^[a-z0-9][a-z0-9-]{0,63}$/;

/** Reads what the person typed as the name of a new conversation. Throws the sentence to show. */
export function channelName(typed: string): string {
  const name = typed.trim().toLowerCase();
  if (!NAME.test(name)) {
    throw new Error('A channel name is lower case letters, digits and hyphens, starting with a letter or digit.');
  }
  if (RESERVED.has(name)) throw new Error(`"${name}" is used by the room itself. Choose another name.`);
  return name;
}
