import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { firstSince } from '../../../../lib/chat/conversation-view.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Attendance } from '../../open/attendance.ts';
import { isNamed, type LateMessage } from '../../records/late-messages.ts';
import { isEndInSight, isInSight, isLookedAt } from './in-sight.ts';

export type ReadMarkNeeds = {
  /** What the conversation scrolls in. */
  readonly viewport: HTMLElement;
  readonly clock: Clock;
  readonly attendance: Attendance;
  /** The newest message that was seen, by the second in which it was sent, with the ids of that second. */
  onRead(at: number, ids: readonly string[]): void;
  /** The late messages of the conversation that the person has not seen yet. They may stand anywhere in it. */
  late(): readonly LateMessage[];
  onSeen(late: readonly LateMessage[]): void;
};

/**
 * The pause before messages in sight count as read. People do not read while they scroll, or while messages pour in: the newest
 * come first, and the end that is in sight now may be far below in a moment.
 */
const LOOK_AFTER_MS = 500;
/** The longest wait, for conversations in which people write without a pause. */
const LOOK_AT_LEAST_AFTER_MS = 2000;

/** Whether the person sees what comes into the conversation now. */
export const isReadingLatest = (viewport: HTMLElement, attendance: Attendance): boolean =>
  attendance.isThere && isLookedAt(viewport) && isEndInSight(viewport);

/** Notes how far the person has read a conversation, as long as they look at it. Gives its end. */
export function noteWhatIsRead(
  chat: Pick<ConversationLog, 'messages' | 'onChange'>,
  { viewport, clock, attendance, onRead, late, onSeen }: ReadMarkNeeds,
): () => void {
  const { ownerDocument: document } = viewport;
  const end = new AbortController();
  let stopWaiting: (() => void) | null = null;
  let waitingSince = 0;
  let before = '';

  function seeLate(): void {
    const waiting = late();
    if (waiting.length === 0) return;
    const rows = [...viewport.querySelectorAll<HTMLElement>('[data-key]')].filter((row) => isInSight(viewport, row));
    const messages = rows.map(({ dataset: { key = '', at } }) => ({
      id: key.slice(key.indexOf(':') + 1),
      sentAt: Number(at),
    }));
    const seen = waiting.filter((each) => messages.some((message) => isNamed(each, message)));
    if (seen.length > 0) onSeen(seen);
  }

  function look(): void {
    stopWaiting = null;
    if (attendance.isThere && isLookedAt(viewport)) seeLate();
    if (!isReadingLatest(viewport, attendance)) return;
    const messages = chat.messages();
    const at = messages.at(-1)?.sentAt;
    if (at === undefined) return;
    const ids = messages.slice(firstSince(messages, at)).map(({ id }) => id);
    if (before === ids.join()) return;
    before = ids.join();
    onRead(at, ids);
  }

  function lookSoon(): void {
    const now = clock.nowMs();
    if (!stopWaiting) waitingSince = now;
    stopWaiting?.();
    stopWaiting = clock.later(look, Math.min(LOOK_AFTER_MS, waitingSince + LOOK_AT_LEAST_AFTER_MS - now));
  }

  const listening = { passive: true, signal: end.signal };
  viewport.addEventListener('scroll', lookSoon, listening);
  document.addEventListener('visibilitychange', lookSoon, listening);
  document.defaultView?.addEventListener('focus', lookSoon, listening);
  const endings = [chat.onChange(lookSoon), attendance.onReturn(lookSoon)];
  lookSoon();
  return () => {
    end.abort();
    for (const stopListening of endings) stopListening();
    stopWaiting?.();
  };
}
