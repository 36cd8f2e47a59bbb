import type { MessageOptions } from '../../../../lib/chat/compose-message.ts';
import { buildConversation, type ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { compareMessages, messageKey, refOf } from '../../../../lib/chat/message.ts';
import { reactionIndex, reactionText, toggleReaction } from '../../../../lib/chat/reactions.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { RoomContext } from '../../open/room-context.ts';
import type { Status } from '../../shell/status-line.ts';
import { asFirstSent } from '../log/log-model.ts';
import type { MessageDraft } from './message-draft.ts';
import type { QueueMessage } from './queue-message.ts';
import { withRoomAccess } from './room-access.ts';
import { SIGNER_SLOW, sendFailureMessage } from './send-failure.ts';

/** What a person can do with a message in the log. `key` is its `messageKey`. */
export type MessageActions = {
  reply(key: string): void;
  edit(key: string): void;
  /** The newest of the person's own. False when there is none, or an answer has been begun. */
  editLatest(): boolean;
  retract(key: string): Promise<void>;
  /** Adds the person's reaction, or takes it back. */
  react(key: string, emoji: string): Promise<void>;
};

export type MessageActionsNeeds = {
  readonly room: RoomContext;
  readonly draft: MessageDraft;
  readonly queueMessage: QueueMessage;
  readonly nameOf: (participant: string, said?: string) => string;
  /** False also when the room has closed meanwhile. */
  readonly confirm: (question: Question) => Promise<boolean>;
  readonly showStatus: (status: Status) => void;
};

const RETRACT: Question = {
  title: 'Retract this message?',
  message: 'It will be marked retracted. People who already received it may still have a copy.',
  confirmLabel: 'Retract message',
  danger: true,
};

export function createMessageActions(needs: MessageActionsNeeds): MessageActions {
  const { room, draft, queueMessage, nameOf, confirm, showStatus } = needs;
  const say = (kind: Status['kind'], text: string) => room.current() && showStatus({ kind, text });
  const messages = () => room.joined?.session.chat.messages() ?? [];
  const entries = () => [...buildConversation(messages()).byKey.values()];
  const find = (key: string) => entries().find(({ original }) => messageKey(refOf(original)) === key);

  function turnTo(kind: 'reply' | 'edit', entry: ConversationEntry | undefined): void {
    if (!entry || entry.retracted) return;
    const { original: message, shown } = entry;
    draft.turnTo({ kind, message: asFirstSent(message), shown, author: nameOf(message.participant, message.name) });
  }

  /** It says something about a message, and needs no time to think it over. */
  async function send(text: string, options: MessageOptions): Promise<void> {
    const session = room.joined?.session;
    if (!session) return;
    try {
      const prepare = () => session.chat.prepare(text, options);
      const prepared = await withRoomAccess(session, prepare, () => say('progress', SIGNER_SLOW));
      if (room.current()) await queueMessage(prepared);
    } catch (error) {
      say('problem', sendFailureMessage(error));
    }
  }

  return {
    reply: (key) => turnTo('reply', find(key)),
    edit: (key) => turnTo('edit', find(key)),
    editLatest() {
      if (draft.subject) return false;
      const me = room.joined?.session.participant;
      const own = entries().filter(
        ({ original, retracted }) => original.participant === me && !original.kind && !retracted,
      );
      const latest = own.sort((a, b) => compareMessages(a.original, b.original)).at(-1);
      turnTo('edit', latest);
      return latest !== undefined;
    },
    async retract(key) {
      const entry = find(key);
      if (entry && (await confirm(RETRACT)))
        await send('Retracted a message', { retracts: asFirstSent(entry.original).id });
    },
    async react(key, emoji) {
      const entry = find(key);
      const me = room.joined?.session.participant;
      if (!entry || !me) return;
      const reaction = toggleReaction(reactionIndex(messages()), refOf(asFirstSent(entry.original)), me, emoji);
      await send(reactionText(reaction), { reaction });
    },
  };
}
