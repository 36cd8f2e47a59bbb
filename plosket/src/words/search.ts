import type { CardSnapshot, LabelSnapshot } from '../../../lib/board/view.ts';
import type { BoardMember } from './people.ts';

const lower = (text: string) => text.toLocaleLowerCase('en-GB');

/** Each word occurs somewhere in the text. No words match everything. */
export function matchesQuery(text: string, query: string): boolean {
  const searched = lower(text);
  return lower(query)
    .trim()
    .split(/\s+/)
    .every((word) => searched.includes(word));
}

/** The text by which a card is found, without its title. */
export const cardSearchText = (
  { description, labels, assignees, dueDate }: CardSnapshot,
  known: ReadonlyMap<string, LabelSnapshot>,
  members: readonly BoardMember[],
): string =>
  [
    description,
    ...labels.map((id) => known.get(id)?.name),
    ...assignees.map((pubkey) => members.find((member) => member.pubkey === pubkey)?.name),
    dueDate,
  ]
    .filter(Boolean)
    .join(' ');
