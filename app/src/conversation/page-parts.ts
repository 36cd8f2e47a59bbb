import { part } from '../../../lib/flow/parts.ts';
import { createChatArtPicker } from '../chat-art/chat-art-picker.ts';
import type { Page } from '../open/page.ts';
import { diagnose } from '../open/page-parts.ts';
import { byId } from '../shell/page-elements.ts';
import { createComposer } from './composer/composer.ts';
import { createConversationScreen } from './conversation-screen.ts';
import { roomOfLog } from './host.ts';
import { createLogScreen } from './log/show-log.ts';
import { createSearchDialog } from './search/conversation-search-dialog.tsx';

/** The picker for emoji, stickers and GIFs. */
export const chatArtPicker = part('picker', ({ store, clock, showStatus }: Page) =>
  createChatArtPicker({ store, clock, say: showStatus }),
);

export const messageBox = part('message box', (page: Page) => createComposer(byId('chatForm'), chatArtPicker.of(page)));

export const conversationSearch = part('search in conversations', ({ window, clock }: Page) =>
  createSearchDialog(window.document, clock),
);

export const conversationScreen = part('conversation on screen', (page: Page) => {
  const { store, clock } = page;
  const { invite, joinRule, readers } = roomOfLog.of(page);
  const openChecks = diagnose.of(page);
  return createConversationScreen({
    composer: messageBox.of(page),
    search: conversationSearch.of(page),
    picker: chatArtPicker.of(page),
    store,
    clock,
    diagnose: () => openChecks(),
    unsent: byId('outbox'),
    showLog: createLogScreen({
      viewport: byId('chatViewport'),
      log: byId('chatLog'),
      arrivals: byId('chatArrivals'),
      clock,
      invite,
      joinRule,
      readers,
      write() {
        // a keyboard on the screen would open with it, and cover half of the room
        if (!page.window.matchMedia('(pointer: coarse)').matches) messageBox.of(page).focus();
      },
    }),
  });
});
