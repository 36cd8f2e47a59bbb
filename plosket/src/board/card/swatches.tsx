import { PAPERS } from '../../../../lib/board/document/papers.ts';
import type { Paper } from '../../../../lib/board/view.ts';

type PaperChoiceProps = {
  /** The name of the group of swatches. */
  readonly name: string;
  readonly label: string;
  /** What the choice without a paper is called, if there is one. */
  readonly none?: string;
  readonly chosen: Paper | null;
  readonly disabled: boolean;
  choose(paper: Paper | null): void;
};

/** The papers, each with its name on it. */
export function PaperChoice({ name, label, none, chosen, disabled, choose }: PaperChoiceProps) {
  const papers = Object.entries(PAPERS) as [Paper, (typeof PAPERS)[Paper]][];
  const choices: readonly (readonly [Paper | null, string])[] = [
    ...(none ? [[null, none] as const] : []),
    ...papers.map(([paper, of]) => [paper, of.name] as const),
  ];
  return (
    <fieldset class="plain-group swatches" aria-label={label}>
      {choices.map(([paper, text]) => (
        <label key={text} class={paper ? 'swatch paper' : 'swatch'} data-paper={paper}>
          <input
            type="radio"
            name={name}
            value={paper ?? ''}
            checked={paper === chosen}
            disabled={disabled}
            onChange={() => choose(paper)}
          />
          {text}
        </label>
      ))}
    </fieldset>
  );
}
