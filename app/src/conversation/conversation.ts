import type { ConversationLog } from '../../../lib/chat/conversation-log.ts';
import type { NamedMember } from '../../../lib/chat/mentions.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import { everybodyIn } from '../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import type { PoolView } from '../relays/pool-view.ts';
import type { AgentModels } from './composer/model-shortcuts.ts';
import type { CalledAgent } from './delivery/receipt-hints.ts';
import { labelsInRoom, type PersonLabel } from './log/person-label.ts';
import { isOneself } from './oneself.ts';
import type { TextLimit } from './send/message-text.ts';

/**
 * A place where people write to each other: a room’s own chat, a channel beside it, a private chat, the talk beside a board.
 * Code that shows one, writes in it or sends from it knows no more than this.
 */
export type Conversation = {
  /** The key of the draft that is being written in it on this page. */
  readonly key: string;
  /** The name by which the outbox knows its messages: "Chat", or that of the channel. */
  readonly name: string;
  /** What it is called on screen. People may rename it. */
  readonly title: string;
  readonly log: ConversationLog;
  /** The person’s key in it. */
  readonly me: string;
  /** The key with which the person wrote in it by name alone, before they signed in. */
  readonly guest?: string | null;
  /** All people who are there now. The same array until something changes. */
  people(): readonly PersonThere[];
  /** What the person calls others whom they know. The same object until something changes. */
  readonly known?: RoomSession['known'] | undefined;
  /** The people who were there earlier, too. The same array until it changes. */
  readonly seenPeople?: RoomSession['seenPeople'] | undefined;
  /** What they look like. The same object until it changes. */
  photoOf(participant: string): StillImage | null;
  /** A participant’s Nostr address, once its domain has confirmed it. Absent where people have none. */
  addressOf?(participant: string): string | null;
  /** The listener is told when a person came or went, or has another name or photo. */
  onPeople(listener: () => void): () => void;
  /** The connection to its relays. */
  readonly connection: Pick<PoolView, 'connected' | 'onConnection' | 'secondsUntil'>;
  /**
   * Waits until this device has the key under which the others read now. Gives false when it has not come in time, and rejects when the
   * conversation is over.
   */
  ensureKey(wait?: { readonly timeoutMs: number }): Promise<boolean>;
  /** Resolves when the device's pass is good for sending now. */
  ensureAccess(wait?: { readonly timeoutMs: number }): Promise<unknown>;
  /** Publishes an event that was signed on an earlier visit. */
  publish(event: NostrEvent): Promise<unknown>;
  /** Whether the event can be read on one of its relays. Null when none has it, and not all of them say so. */
  isKept(event: NostrEvent): Promise<boolean | null>;
  readonly life: Life;
  /** The limit of a place that takes shorter texts than others. */
  readonly limit?: TextLimit | undefined;
  /** What this conversation is for, above its first message. Absent for a room’s own chat. */
  readonly intro?: string | undefined;
  /** Why the conversation takes no messages now, or null. Absent where it always does. */
  readonly closedNote?: string | null;
  /** The models from which a writer can choose for an agent’s answer. */
  readonly models?: AgentModels | undefined;
};

export type PersonThere = NamedMember & CalledAgent;

/** The people whom a message can mention: those who are there, and those who wrote and are away. */
export function othersIn(conversation: Pick<Conversation, 'me' | 'guest' | 'people' | 'log'>): readonly NamedMember[] {
  const { me: participant, guest, people, log } = conversation;
  const there = people();
  const agents = new Set(there.flatMap(({ participant, agent }) => (agent ? [participant] : [])));
  return everybodyIn(there, log.messages())
    .filter((person) => !isOneself({ participant, guest }, person.participant))
    .map((person) => ({ ...person, agent: agents.has(person.participant) }));
}

/** How its people are called now. */
export const labelsIn = ({
  me,
  guest,
  people,
  log,
  known,
  seenPeople,
}: Pick<Conversation, 'me' | 'guest' | 'people' | 'log' | 'known' | 'seenPeople'>): PersonLabel =>
  labelsInRoom({ participants: people, chat: log, reader: { participant: me, guest }, known, seenPeople });
