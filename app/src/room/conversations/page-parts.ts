/*
 * Tells whether a channel of a room is being read now: its conversation is on screen and
 * isReadingLatest agrees. A missing channel means the main conversation.
 */
import { isReadingLatest } from '../../conversation/log/read-marks.ts';
import { conversationScreen } from '../../conversation/page-parts.ts';
import { readsNow } from '../../notifications/host.ts';
import { byId } from '../../shell/page-elements.ts';
import { conversationKey, MAIN_CONVERSATION } from './conversation-list.ts';

export const readingNow = readsNow.by(
  (page) => (roomId, channel) =>
    conversationScreen.of(page).shown === conversationKey(roomId, channel ?? MAIN_CONVERSATION) &&
    isReadingLatest(byId('chatViewport'), page.attendance),
);
