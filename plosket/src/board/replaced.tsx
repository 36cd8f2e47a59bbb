type ReplacedProps = {
  readonly text: string;
  /** What would be brought back, or what stands there now: whichever is not in sight. */
  readonly words?: string | undefined;
  /** Null while that is not possible. */
  readonly restore: (() => void) | null;
  dismiss(): void;
};

/** Two people wrote the same at the same time. Both texts can be read before anything is sent. */
export const Replaced = ({ text, words, restore, dismiss }: ReplacedProps) => (
  <div class="notice replaced">
    <p dir="auto">{text}</p>
    {words && <blockquote dir="auto">{words}</blockquote>}
    <div class="replaced-answers">
      {restore && (
        <button type="button" onClick={restore}>
          Use mine
        </button>
      )}
      <button class="link-button" type="button" onClick={dismiss}>
        Dismiss
      </button>
    </div>
  </div>
);
