/*
 * Makes a label on the board and then puts it on the open card, in that order, because the second
 * command needs the id that the first one returns. The form calls the sending function with the
 * name, while the colour is kept here.
 */
import { useState } from 'preact/hooks';
import { nextLabelColour, PAPERS, paperOfLabel } from '../../../../lib/board/document/papers.ts';
import type { Paper } from '../../../../lib/board/view.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import type { CardPartProps } from './part.ts';
import { PaperChoice } from './swatches.tsx';
import { TextForm } from './text-form.tsx';

const LONGEST_LABEL = 60;

/** Makes a label, and puts it on the card. */
export function NewLabel({ page, shown, card, change }: CardPartProps) {
  const [chosen, choose] = useState<Paper | null>(null);
  // Null means that the person has not chosen, so the suggestion follows the board's labels as
  // they change.
  const paper = chosen ?? paperOfLabel(nextLabelColour([...shown.labels.values()]));

  async function create(name: string): Promise<void> {
    const { id: labelId } = await page.send({ type: 'addLabel', name, color: PAPERS[paper].label });
    // Reached only when the label was made: a rejected send leaves the chosen colour for the next
    // try.
    choose(null);
    // the label is there now: sent once more, its name would make another one
    if (labelId) await change({ type: 'addRecordLabel', id: card.id, labelId });
  }

  return (
    <details class="folded">
      <summary>
        New label
        <Icon name="chevron" />
      </summary>
      <TextForm
        page={page}
        cardId={card.id}
        label="New label"
        class="new-label"
        longest={LONGEST_LABEL}
        missing="Give the label a name."
        send={create}
      >
        {(isBusy) => (
          <>
            <button class="primary" type="submit" aria-disabled={isBusy}>
              Add label
            </button>
            <PaperChoice name="label-colour" label="Label colour" chosen={paper} disabled={false} choose={choose} />
          </>
        )}
      </TextForm>
    </details>
  );
}
