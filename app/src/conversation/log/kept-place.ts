import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { ReadingPlace } from '../../records/saved-room.ts';
import { FILLING_MS } from './new-messages.ts';
import type { ReadingPosition } from './reading-position.ts';

/** Where somebody stopped reading. Null for whoever was at the newest messages. */
export type KeptPlace = { read(): ReadingPlace | null; keep(place: ReadingPlace | null): void };

export type PlaceKeeperNeeds = {
  /** Null where nobody keeps it. */
  readonly kept: KeptPlace | null;
  readonly position: Pick<ReadingPosition, 'isFollowing' | 'place'>;
  readonly chat: Pick<ConversationLog, 'hasOlder' | 'loadOlder'>;
  readonly clock: Clock;
};

/** Whoever has stopped scrolling reads. The program may be ended before they leave. */
const SAVE_AFTER_MS = 1000;
/** Somebody who read further back than that begins with the newest messages. */
const MOST_LOADS = 10;

/** Brings people back to where they stopped reading, and notes where they do. */
export function createPlaceKeeper({ kept, position, chat, clock }: PlaceKeeperNeeds) {
  let wanted = kept?.read() ?? null;
  const openedAtMs = clock.nowMs();
  let loads = 0;
  let stopTimer = () => {};

  function save(): void {
    // they may not have been brought back yet
    if (wanted && position.isFollowing) return;
    wanted = null;
    kept?.keep(position.place && placeIn(position.place));
  }

  return {
    /** The message to go back to now, with its distance from the top. Null when there is none, or none yet. */
    next(messages: readonly ChatMessage[], isAnswered: boolean) {
      // nobody is taken away from what they have begun to read
      if (!position.isFollowing || clock.nowMs() > openedAtMs + FILLING_MS) wanted = null;
      if (!wanted) return null;
      const { id, offset } = wanted;
      const message = messages.find((each) => each.id === id);
      if (message) {
        wanted = null;
        return { message, offset };
      }
      if (isAnswered && chat.hasOlder && loads++ < MOST_LOADS) {
        chat.loadOlder().catch((error) => console.warn('Where the person stopped reading could not be loaded:', error));
      }
      return null;
    },
    /** The person goes elsewhere by themselves. */
    forget(): void {
      wanted = null;
    },
    moved(): void {
      stopTimer();
      stopTimer = clock.later(save, SAVE_AFTER_MS);
    },
    close(): void {
      stopTimer();
      save();
    },
  };
}

/** By a message: notes are gone on the next visit. */
function placeIn({ line, top }: NonNullable<ReadingPosition['place']>): ReadingPlace | null {
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  for (let each: Element | null = line; each; each = each.nextElementSibling) {
    const key = each.getAttribute('data-key');
    if (key) return { id: key.slice(key.indexOf(':') + 1), offset: Math.round(top + topOf(each) - topOf(line)) };
  }
  return null;
}
