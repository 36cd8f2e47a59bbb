import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { firstSince } from '../../../../lib/chat/conversation-view.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';

export type ReadMarkNeeds = {
  /** What the conversation scrolls in. */
  readonly viewport: HTMLElement;
  readonly clock: Clock;
  /** The newest message that was seen, by the second in which it was sent, with the ids of that second. */
  onRead(at: number, ids: readonly string[]): void;
};

/** A log that has just changed is not on screen yet, and nobody reads while they scroll. */
const LOOK_AFTER_MS = 500;
const NEAR_THE_END_PX = 48;

/** Notes how far the person has read a conversation, as long as they look at it. Gives its end. */
export function noteWhatIsRead(
  chat: Pick<ConversationLog, 'messages' | 'onChange'>,
  { viewport, clock, onRead }: ReadMarkNeeds,
): () => void {
  const { ownerDocument: document } = viewport;
  const end = new AbortController();
  let stopWaiting: (() => void) | null = null;
  let before = '';

  const isLookedAt = () => document.visibilityState === 'visible' && document.hasFocus() && viewport.clientHeight > 0;
  const isAtLatest = () => viewport.scrollHeight - viewport.clientHeight - viewport.scrollTop <= NEAR_THE_END_PX;

  function look(): void {
    stopWaiting = null;
    if (!isLookedAt() || !isAtLatest()) return;
    const messages = chat.messages();
    const at = messages.at(-1)?.sentAt;
    if (at === undefined) return;
    const ids = messages.slice(firstSince(messages, at)).map(({ id }) => id);
    if (before === ids.join()) return;
    before = ids.join();
    onRead(at, ids);
  }

  function lookSoon(): void {
    stopWaiting ??= clock.later(look, LOOK_AFTER_MS);
  }

  const listening = { passive: true, signal: end.signal };
  viewport.addEventListener('scroll', lookSoon, listening);
  document.addEventListener('visibilitychange', lookSoon, listening);
  document.defaultView?.addEventListener('focus', lookSoon, listening);
  const stopListening = chat.onChange(lookSoon);
  lookSoon();
  return () => {
    end.abort();
    stopListening();
    stopWaiting?.();
  };
}
