import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';

export type OlderMessagesNeeds = {
  readonly viewport: HTMLElement;
  readonly conversation: Pick<ConversationLog, 'stream' | 'hasOlder' | 'loadOlder'>;
  readonly clock: Clock;
};

const NEAR_THE_TOP_PX = 64;
/** A log also moves when the window changes. Only a person's own move asks relays for more. */
const HAND_MOVED_MS = 1200;
const HAND_MOVES = ['wheel', 'touchmove', 'pointerdown', 'keydown'] as const;

/**
 * Asks for older messages when the person comes near the top. When the first ones leave room, it also does so by itself, once
 * under each key of the room.
 */
export function loadOlderOnDemand({ viewport, conversation, clock }: OlderMessagesNeeds) {
  const end = new AbortController();
  const listening = { passive: true, signal: end.signal };
  let movedAt = Number.NEGATIVE_INFINITY;
  let filledUnder: string | null = null;

  function load(): void {
    if (!conversation.hasOlder) return;
    conversation.loadOlder().catch((error) => console.warn('Older messages could not be loaded:', error));
  }

  function check(): void {
    if (viewport.scrollTop > NEAR_THE_TOP_PX || clock.nowMs() - movedAt > HAND_MOVED_MS) return;
    movedAt = Number.NEGATIVE_INFINITY;
    load();
  }

  viewport.addEventListener('scroll', check, listening);
  for (const move of HAND_MOVES) {
    viewport.addEventListener(
      move,
      () => {
        movedAt = clock.nowMs();
        // at the very top nothing scrolls any more, so no event would come
        if (viewport.scrollTop === 0) check();
      },
      listening,
    );
  }

  return {
    /** After a drawing. */
    fill(): void {
      const hasRoom = viewport.clientHeight > 0 && viewport.scrollHeight <= viewport.clientHeight;
      // a device that lacks the room's present key finds nothing yet
      if (!hasRoom || filledUnder === conversation.stream) return;
      filledUnder = conversation.stream;
      load();
    },
    close: () => end.abort(),
  };
}
