import { callRules, roomCall } from '../../calls/room-parts.ts';
import { stopOwnMedia } from '../../calls/stop-own-media.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { byId } from '../../shell/page-elements.ts';
import { allConversations } from '../conversations/room-parts.ts';
import { roomFacts } from '../facts/room-parts.ts';
import { showQuestions } from './agent-questions-view.tsx';
import { roomControl } from './room-parts.ts';

/** Hands what is said on the control channel to those who act on it, and shows what agents ask there. */
export function controlMessages(room: OpenRoom): void {
  const control = roomControl.of(room);
  const questions = control.read({
    readers: { ...roomFacts.of(room).readers, ...callRules.of(room).readers },
    note: allConversations.of(room).note,
    silence: () => stopOwnMedia(roomCall.of(room)),
  });
  showQuestions(room, byId('approvals'), questions, control);
}
