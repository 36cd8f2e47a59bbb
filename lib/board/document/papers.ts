import type { CardSnapshot, LabelSnapshot, Paper } from '../view.ts';
import { compareTexts } from './order-keys.ts';

/** The papers in the order in which they are offered. `label` is the colour of a label whose cards have this paper. */
export const PAPERS: Readonly<Record<Paper, { readonly name: string; readonly label: string }>> = {
  yellow: { name: 'Yellow', label: 'yellow' },
  pink: { name: 'Pink', label: 'red' },
  orange: { name: 'Orange', label: 'amber' },
  green: { name: 'Green', label: 'green' },
  blue: { name: 'Blue', label: 'blue' },
  purple: { name: 'Purple', label: 'violet' },
};

/** The paper of each label colour, also of colours from before there were papers. */
const PAPER_OF_LABEL: ReadonlyMap<string, Paper> = new Map([
  ['red', 'pink'],
  ['amber', 'orange'],
  ['green', 'green'],
  ['teal', 'green'],
  ['blue', 'blue'],
  ['violet', 'purple'],
]);

/** The papers for new labels. Yellow is the paper of cards without a label. */
const PAPERS_OF_NEW_LABELS = ['pink', 'orange', 'green', 'blue', 'purple'] as const;

let collator: Intl.Collator | null = null;

export const isPaper = (value: unknown): value is Paper => typeof value === 'string' && Object.hasOwn(PAPERS, value);

export const paperOfLabel = (color: string): Paper => PAPER_OF_LABEL.get(color) ?? 'yellow';

/** The colour that the fewest labels have, for a new label. */
export function nextLabelColour(labels: readonly LabelSnapshot[]): string {
  const papers = labels.filter(({ archived }) => !archived).map(({ color }) => paperOfLabel(color));
  const uses = (paper: Paper) => papers.filter((each) => each === paper).length;
  return PAPERS[PAPERS_OF_NEW_LABELS.reduce((least, paper) => (uses(paper) < uses(least) ? paper : least))].label;
}

/** The labels of a card by name, as they are shown. */
export function cardLabels(
  card: Pick<CardSnapshot, 'labels'>,
  labelsById: ReadonlyMap<string, LabelSnapshot>,
): readonly LabelSnapshot[] {
  collator ??= new Intl.Collator('en-GB', { sensitivity: 'base' });
  const { compare } = collator;
  return card.labels
    .flatMap((id) => labelsById.get(id) ?? [])
    .filter(({ archived }) => !archived)
    .sort((a, b) => compare(a.name, b.name) || compareTexts(a.id, b.id));
}

export function cardPaper(
  card: Pick<CardSnapshot, 'labels' | 'paper'>,
  labelsById: ReadonlyMap<string, LabelSnapshot>,
): Paper {
  const [first] = cardLabels(card, labelsById);
  return card.paper ?? paperOfLabel(first?.color ?? '');
}
