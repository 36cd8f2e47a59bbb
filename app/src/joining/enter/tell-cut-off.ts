import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { cutOffText } from '../../files/cut-off.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { allConversations } from '../../room/conversations/room-parts.ts';

/** Members who go straight in have not read it at the door. */
export function tellCutOff(room: OpenRoom): void {
  const text = cutOffText(room.page, room.access);
  if (text) allConversations.of(room).note(text, nowSeconds(room.page.clock));
}
