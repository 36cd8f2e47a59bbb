/*
 * Draws a folded line for an imported card, with its earlier steps, the names of its files and the
 * time of its last change there. Parts without content are left out, while the closing remark on
 * authorship stays.
 */
import type { VNode } from 'preact';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { entryTimeWords } from './entry-time.ts';
import type { CardOrigin } from './history-entries.ts';

type OriginProps = {
  readonly origin: CardOrigin;
  /**
   * The present moment in milliseconds, against which the time of the last change is worded.
   */
  readonly nowMs: number;
  /**
   * One node for each step, since the summary shows the length as the count: 1 gives "1 earlier
   * step", 3 gives "3 earlier steps".
   */
  readonly children: readonly VNode[];
};

/** The line that says that a card comes from another board. It unfolds to all that was done with it there. */
export const CardOriginLine = ({ origin: { files, updatedAt }, nowMs, children: steps }: OriginProps) => (
  <details class="folded card-origin">
    <summary>
      Imported card
      {steps.length > 0 && ` · ${steps.length} earlier ${steps.length === 1 ? 'step' : 'steps'}`}
      <Icon name="chevron" />
    </summary>
    {steps.length > 0 && <ul class="entries">{steps}</ul>}
    {files.length > 0 && (
      <p class="origin-line">
        It had {files.length === 1 ? 'a file' : `${files.length} files`} there:{' '}
        <span dir="auto">{files.join(', ')}</span>
      </p>
    )}
    <p class="origin-line">
      {updatedAt > 0 && `Last changed there: ${entryTimeWords(updatedAt, nowMs)}. `}
      Nothing proves who wrote what was imported.
    </p>
  </details>
);
