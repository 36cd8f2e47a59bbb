/*
 * Lists the card's labels in the heading of a fold, and inside it a checkbox for each label that
 * the board gives. Nothing is held here: a click sends a change, and the boxes follow the labels
 * of the card that comes back in the props.
 */
import { cardLabels, paperOfLabel } from '../../../../lib/board/document/papers.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { startOf } from '../../words/start-of.ts';
import type { CardPartProps } from './part.ts';

export function CardLabels({ shown, card, change }: CardPartProps) {
  const { labels, mayWrite } = shown;
  // The board's labels are passed as if one card had them all, so both lists go through the same
  // function.
  const all = cardLabels({ labels: [...labels.keys()] }, labels);
  return (
    <details class="folded">
      <summary>
        <span>Labels</span>
        <span>
          {cardLabels(card, labels).map(({ id, name, color }) => (
            <span key={id} class="label paper" data-paper={paperOfLabel(color)} dir="auto">
              {startOf(name)}
            </span>
          ))}
        </span>
        <Icon name="chevron" />
      </summary>
      <fieldset class="plain-group swatches" aria-label="Labels">
        {all.length === 0 && <p class="hint">This board has no labels yet.</p>}
        {all.map(({ id, name, color }) => {
          // Also picks the command: a box that is on sends the removal, one that is off the
          // addition.
          const isOn = card.labels.includes(id);
          return (
            <label key={id} class="swatch paper" data-paper={paperOfLabel(color)}>
              <input
                type="checkbox"
                checked={isOn}
                disabled={!mayWrite}
                onChange={() =>
                  void change({ type: isOn ? 'removeRecordLabel' : 'addRecordLabel', id: card.id, labelId: id })
                }
              />
              <span dir="auto">{startOf(name)}</span>
            </label>
          );
        })}
      </fieldset>
    </details>
  );
}
