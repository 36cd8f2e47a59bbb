import { isSaid } from '../../../../lib/board/portable/imported-comments.ts';
import type { CardSnapshot, LabelSnapshot } from '../../../../lib/board/view.ts';
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { daysUntil, formatDueDate } from '../../words/dates.ts';
import type { BoardMember } from '../../words/people.ts';
import { startOf } from '../../words/start-of.ts';

export type DueWords = {
  readonly text: string;
  readonly look?: 'overdue' | 'soon';
};

/** What a card says below its title. */
export type CardFact = {
  readonly icon: IconName;
  readonly text: string;
  readonly spoken: string;
};

const MOST_LABELS = 2;

/** The words for a due date. In a column of finished cards, nothing is late. */
export function dueWords(date: string, today: string, isDone: boolean): DueWords | null {
  const text = formatDueDate(date);
  const days = daysUntil(date, today);
  if (text === null || days === null) return null;
  if (days < 0 && !isDone) {
    return { text: `Overdue ${formatDueDate(date, { day: 'numeric', month: 'short' })}`, look: 'overdue' };
  }
  if (days === 0) return { text: 'Today', look: 'soon' };
  return days === 1 ? { text: 'Tomorrow', look: 'soon' } : { text };
}

export const labelWords = (labels: readonly LabelSnapshot[]): string =>
  labels
    .slice(0, MOST_LABELS)
    .map(({ name }) => startOf(name))
    .join(' · ') + (labels.length > MOST_LABELS ? ` +${labels.length - MOST_LABELS}` : '');

export function cardFacts(
  { checklist, comments }: Pick<CardSnapshot, 'checklist' | 'comments'>,
  files: number,
): readonly CardFact[] {
  const done = checklist.filter((item) => item.done).length;
  const said = comments.filter(isSaid).length;
  const all: readonly (CardFact & { readonly count: number })[] = [
    {
      count: checklist.length,
      icon: 'task',
      text: `${done}/${checklist.length}`,
      spoken: `Checklist ${done} of ${checklist.length}.`,
    },
    { count: files, icon: 'attach', text: `${files}`, spoken: `${files} ${files === 1 ? 'file' : 'files'}.` },
    {
      count: said,
      icon: 'chat',
      text: `${said}`,
      spoken: `${said} ${said === 1 ? 'comment' : 'comments'}.`,
    },
  ];
  return all.filter(({ count }) => count > 0);
}

/** All that the tile shows beside its title, as a text for screen readers. */
export function spokenCard(
  { dueDate }: Pick<CardSnapshot, 'dueDate'>,
  { labels, facts, due, assigned }: SpokenParts,
): string | undefined {
  const sentences = [
    ...(labels.length > 0 ? [`${labels.length === 1 ? 'Label' : 'Labels'} ${joinNames(labels)}.`] : []),
    ...(due && dueDate ? [spokenDue(dueDate, due)] : []),
    ...facts.map(({ spoken }) => spoken),
    ...(assigned.length > 0 ? [`Assigned to ${joinNames(assigned)}.`] : []),
  ];
  return sentences.length > 0 ? sentences.join(' ') : undefined;
}

type SpokenParts = {
  readonly labels: readonly LabelSnapshot[];
  readonly facts: readonly CardFact[];
  readonly due: DueWords | null;
  readonly assigned: readonly BoardMember[];
};

const spokenDue = (date: string, { look }: DueWords) =>
  look === 'overdue'
    ? `Overdue ${formatDueDate(date, { day: 'numeric', month: 'long' })}.`
    : `Due ${formatDueDate(date, { weekday: 'long', day: 'numeric', month: 'long' })}.`;

function joinNames(named: readonly { readonly name: string }[]): string {
  const names = named.map(({ name }) => name);
  return names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}
