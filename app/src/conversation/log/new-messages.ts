import type { ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { type ChatMessage, compareMessages } from '../../../../lib/chat/message.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { News } from '../news.ts';
import { isEndInSight, isInSight, isLookedAt } from './in-sight.ts';
import { moveUnreadLine } from './unread-line.ts';

export type NewMessagesNeeds = {
  readonly viewport: HTMLElement;
  readonly log: HTMLElement;
  /** Null where nobody notes how far people read. */
  readonly news: (() => News) | null;
  readonly clock: Clock;
};

/** What a conversation on screen has that nobody has read yet. */
export interface NewMessages {
  /** The message below the line "New messages". */
  readonly line: ConversationEntry | null;
  /** The first new one. The log must not leave it behind by itself, else nobody would ever have seen it. */
  readonly held: ConversationEntry | null;
  heldElement(): Element | undefined;
  /** Before the log is drawn. `isAnswered` once relays have sent what they hold. */
  look(messages: readonly ChatMessage[], newest: ConversationEntry | null, isAnswered: boolean): void;
  /** After it. Gives whether the line stands elsewhere now. */
  moveLine(): boolean;
  /** The person has gone to the end on their own. */
  pass(): void;
  /** The same, if they have. */
  checkPassed(): void;
}

/** So long it may take to bring back what this device has kept. Relays are often quicker. */
export const FILLING_MS = 5000;

export function createNewMessages({ viewport, log, news, clock }: NewMessagesNeeds): NewMessages {
  const atOpening = news?.();
  const openedAtMs = clock.nowMs();
  let first: ConversationEntry | null = null;
  let newest: ConversationEntry | null = null;
  let line: ConversationEntry | null = null;
  let held: ConversationEntry | null = null;
  /** Everything up to it was seen, or left out on purpose. */
  let passed: ConversationEntry | null = null;
  let isOpening = false;

  const lineElement = () => log.querySelector('.log-line.unread');

  const rowOf = ({ key }: ConversationEntry) => [...log.children].find((row) => row.getAttribute('data-key') === key);

  function heldElement(): Element | undefined {
    if (!held) return undefined;
    return held.key === line?.key ? (lineElement() ?? undefined) : rowOf(held);
  }

  function pass(): void {
    passed = newest;
    held = null;
  }

  return {
    get line() {
      return line;
    },
    get held() {
      return held;
    },
    heldElement,
    look(messages, newestNow, isAnswered) {
      const isFilling = !isAnswered || clock.nowMs() < openedAtMs + FILLING_MS;
      // what is read meanwhile was new all the same
      const now = isFilling ? atOpening : news?.();
      newest = newestNow;
      first = now?.first(messages) ?? null;
      isOpening = isFilling && first !== null && first.original.sentAt * 1000 <= openedAtMs;
      held = first && now?.hasRead && isAfter(first, passed) ? first : null;
    },
    moveLine() {
      const element = lineElement();
      const row = first ? rowOf(first) : undefined;
      const next = moveUnreadLine(line, {
        first,
        isOpening,
        // what came late may stand far above the end
        isSeen: isLookedAt(viewport) && row !== undefined && isInSight(viewport, row),
        isLineInSight: element !== null && isInSight(viewport, element),
      });
      const isMoved = next !== line;
      line = next;
      return isMoved;
    },
    pass,
    checkPassed() {
      const isShown = viewport.clientHeight > 0;
      if (!held || !isShown || !isEndInSight(viewport)) return;
      const element = heldElement();
      if (!element || !isInSight(viewport, element)) pass();
    },
  };
}

const isAfter = ({ original }: ConversationEntry, other: ConversationEntry | null) =>
  !other || compareMessages(original, other.original) > 0;
