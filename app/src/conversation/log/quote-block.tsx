import { EmojiText } from '../../emoji/emoji-in-text.tsx';
import type { Quote } from './log-model.ts';

type QuoteProps = { readonly quote: Quote; jumpTo(key: string): void };

/** Over an answer: the message that it answers. */
export function QuoteBlock({ quote: { key, state, author, snippet }, jumpTo }: QuoteProps) {
  const line = { ready: snippet, deleted: 'Message deleted', missing: 'Original message not loaded' }[state];
  const content = (
    <>
      <strong dir="auto">{author}</strong>
      <span dir="auto">
        <EmojiText text={line} />
      </span>
    </>
  );
  if (state !== 'ready' || !snippet) return <div class={`quote ${state}`}>{content}</div>;
  const whose = author === 'You' ? 'your message' : `${author}’s message`;
  return (
    <button class="quote" type="button" aria-label={`Go to ${whose}: ${snippet}`} onClick={() => jumpTo(key)}>
      {content}
    </button>
  );
}
