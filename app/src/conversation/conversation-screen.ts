import { messageKey, refOf } from '../../../lib/chat/message.ts';
import { QUICK_REACTIONS } from '../../../lib/chat/reactions.ts';
import type { Clock, Seconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { ChatArtPicker } from '../chat-art/chat-art-picker.ts';
import { applySkinTone } from '../emoji/skin-tone-setting.ts';
import type { DeviceStore } from '../records/stores.ts';
import { copyText } from '../shell/copy-text.ts';
import type { Composer } from './composer/composer.ts';
import { labelsIn, othersIn } from './conversation.ts';
import { findMessage, HOWEVER_FAR, type SentMessage } from './log/find-message.ts';
import type { createLogScreen } from './log/show-log.ts';
import type { OpenConversation } from './open-conversation.ts';
import { showUnsent } from './outbox/show-unsent.ts';
import type { SearchHit } from './search/conversation-search.ts';
import type { SearchDialog } from './search/conversation-search-dialog.tsx';
import { sendFailureMessage } from './send/send-failure.ts';

export type ConversationScreenNeeds = {
  readonly composer: Composer;
  readonly showLog: ReturnType<typeof createLogScreen>;
  readonly search: SearchDialog;
  readonly picker: ChatArtPicker;
  /** Has the colour of hands. */
  readonly store: DeviceStore;
  /** Between the log and the message box. */
  readonly unsent: HTMLElement;
  readonly clock: Clock;
  /** Opens the checks of what may not work. */
  diagnose(): void;
};

/** Where one conversation at a time is read, searched and written in. It holds nothing of it. */
export type ConversationScreen = {
  /** The `key` of the one that stands there. */
  readonly shown: string | null;
  /** Until it leaves the screen. `destructsAt` is when its room destroys itself. */
  show(open: OpenConversation, shown: Life, destructsAt?: Seconds): void;
  /** Leads to a message of the one that stands there, once it is there. Gives false when it does not come. */
  leadTo(message: SentMessage): Promise<boolean>;
};

export function createConversationScreen(needs: ConversationScreenNeeds): ConversationScreen {
  const { composer, showLog, search, picker, store, unsent, clock } = needs;
  const reactions = {
    quick: () => QUICK_REACTIONS.map((emoji) => applySkinTone(store, emoji)),
    openAll: picker.openReaction,
  };

  let shownKey: string | null = null;
  let leadTo: ConversationScreen['leadTo'] = async () => false;

  return {
    get shown() {
      return shownKey;
    },
    show(open, shown, destructsAt) {
      const { conversation, delivery, submit, files, draftStore, say } = open;
      const { log: chat, me, guest, key, closedNote = null } = conversation;
      const actions = closedNote === null ? open.actions : null;
      shownKey = key;
      shown.onClose(() => {
        shownKey = null;
      });
      const copy = (text: string) => void copyText(unsent.ownerDocument, text).then(say);
      const sendAgain = (messageId: string) =>
        void delivery.retry(messageId).catch((error) => say({ kind: 'problem', text: sendFailureMessage(error) }));
      const log = showLog(open, {
        message: actions,
        reactions,
        copy,
        receive: open.receive,
        showPerson: open.showPerson,
        delivery: { explain: (text) => say({ kind: 'done', text }), sendAgain },
      });
      shown.onClose(log.close);
      leadTo = async (message) => {
        const isFound = await findMessage(chat, message);
        if (isFound && shown.current()) log.jumpTo(messageKey(message), true);
        return isFound;
      };
      shown.onClose(picker.close);
      const searched = {
        participant: me,
        guest,
        chat,
        labels: () => labelsIn(conversation),
        async leadTo({ key, message }: SearchHit) {
          const isFound = await findMessage(chat, { ...refOf(message), sentAt: message.sentAt }, HOWEVER_FAR);
          if (!shown.current()) return;
          if (isFound) log.jumpTo(key);
          else say({ kind: 'problem', text: 'This message could not be loaded. Try again.' });
        },
        get title() {
          return conversation.title;
        },
      };
      shown.onClose(search.follow(searched));
      showUnsent({ element: unsent, clock, open, destructsAt, diagnose: needs.diagnose }, shown);
      composer.show(key, {
        submit,
        files,
        store: draftStore,
        closedNote,
        limit: conversation.limit,
        place: conversation.intro === undefined ? undefined : conversation.title,
        editLatest: () => actions?.editLatest() || log.focusLatest(),
        others: () => othersIn(conversation),
        models: () => conversation.models,
      });
    },
    leadTo: (message) => leadTo(message),
  };
}
