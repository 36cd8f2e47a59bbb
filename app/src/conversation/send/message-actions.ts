import type { MessageOptions } from '../../../../lib/chat/compose-message.ts';
import { buildConversation, type ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { RETRACTED, refOf } from '../../../../lib/chat/message.ts';
import { indexMessages } from '../../../../lib/chat/message-index.ts';
import { reactionIndex, reactionText, toggleReaction } from '../../../../lib/chat/reactions.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { Status } from '../../shell/status-line.ts';
import { type Conversation, labelsIn } from '../conversation.ts';
import { asFirstSent } from '../log/log-model.ts';
import type { MessageDraft } from './message-draft.ts';
import type { QueueMessage } from './queue-message.ts';
import { withAccess } from './send-access.ts';
import { sendFailureMessage } from './send-failure.ts';

/** What a person can do with a message in the log. `key` is its `messageKey`. */
export type MessageActions = {
  reply(key: string): void;
  edit(key: string): void;
  /** The newest of the person's own. False when there is none, or an answer has been begun. */
  editLatest(): boolean;
  retract(key: string): Promise<void>;
  /** Adds the person's reaction, or takes it back. */
  react(key: string, emoji: string): Promise<void>;
  /** Makes a task of it, or of summarising it. Null where there are none. */
  readonly giveTask: ((key: string, summarise: boolean) => void) | null;
  /** Sends sats to the person who runs the agent that wrote the message. Null where they take none. */
  zapFor?(participant: string): (() => void) | null;
};

/** Makes a task of a message. */
export type GiveTask = (source: MessageSource, summarise: boolean) => void;

export type MessageSource = {
  readonly id: string;
  readonly participant: string;
  /** "chat" for the room's own conversation. */
  readonly channel: string;
  /** The writer’s name as the person reads it. */
  readonly author: string;
  readonly text: string;
};

export type MessageActionsNeeds = {
  readonly conversation: Conversation;
  readonly draft: MessageDraft;
  readonly queueMessage: QueueMessage;
  /** False also when the conversation has closed meanwhile. */
  confirm(question: Question): Promise<boolean>;
  say(status: Status): void;
  readonly giveTask?: GiveTask | undefined;
  readonly zapFor?: MessageActions['zapFor'];
};

const RETRACT: Question = {
  title: 'Retract this message?',
  message: 'It will be marked retracted. People who already received it may still have a copy.',
  confirmLabel: 'Retract message',
  danger: true,
};

export function createMessageActions(needs: MessageActionsNeeds): MessageActions {
  const { conversation, draft, queueMessage, confirm, say, giveTask, zapFor = () => null } = needs;
  const { log, me, life } = conversation;
  const find = (key: string) => buildConversation(log.messages()).get(key);

  function turnTo(kind: 'reply' | 'edit', entry: ConversationEntry | undefined): void {
    if (!entry || entry.retracted) return;
    const { original: message, shown } = entry;
    draft.turnTo({
      kind,
      message: asFirstSent(message),
      shown,
      author: labelsIn(conversation)(message.participant, message.name),
    });
  }

  /** It says something about a message, and needs no time to think it over. */
  async function send(text: string, options: MessageOptions): Promise<void> {
    try {
      const prepared = await withAccess(conversation, () => log.prepare(text, options), say);
      if (life.current()) await queueMessage(prepared);
    } catch (error) {
      say({ kind: 'problem', text: sendFailureMessage(error) });
    }
  }

  return {
    reply: (key) => turnTo('reply', find(key)),
    edit: (key) => turnTo('edit', find(key)),
    editLatest() {
      if (draft.subject) return false;
      const messages = log.messages();
      const { entryOf } = buildConversation(messages);
      const own = indexMessages(messages).byWriter.get(me) ?? [];
      const latest = own.findLast((message) => !message.kind && entryOf(message)?.retracted === false);
      turnTo('edit', (latest && entryOf(latest)) ?? undefined);
      return latest !== undefined;
    },
    async retract(key) {
      const entry = find(key);
      if (entry && (await confirm(RETRACT))) await send(RETRACTED, { retracts: asFirstSent(entry.original).id });
    },
    async react(key, emoji) {
      const entry = find(key);
      if (!entry) return;
      const reaction = toggleReaction(reactionIndex(log.messages()), refOf(asFirstSent(entry.original)), me, emoji);
      await send(reactionText(reaction), { reaction });
    },
    zapFor,
    giveTask:
      giveTask === undefined
        ? null
        : (key, summarise) => {
            const entry = find(key);
            if (!entry) return;
            const { id, participant, name } = asFirstSent(entry.original);
            const author = labelsIn(conversation)(participant, name);
            const channel = conversation.name.toLowerCase();
            giveTask({ id, participant, channel, author, text: entry.shown.text }, summarise);
          },
  };
}
