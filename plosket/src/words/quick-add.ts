import type { LabelSnapshot } from '../../../lib/board/view.ts';
import { parseDateSuffix, wordsOf } from './due-date.ts';
import type { BoardMember } from './people.ts';

export type QuickAddOptions = {
  readonly today: Date;
  readonly members: readonly BoardMember[];
  readonly labels: readonly Pick<LabelSnapshot, 'id' | 'name'>[];
  /** Words that stay in the title, whatever they look like. */
  readonly ignoreTokens?: readonly string[];
  readonly ignoreDate?: boolean;
};

/** The parts of a new card that one line gives. */
export type QuickAdd = {
  readonly title: string;
  readonly dueDate: string | null;
  readonly assignees: readonly string[];
  readonly labelIds: readonly string[];
  /** Names of labels that the board does not have yet. */
  readonly newLabels: readonly string[];
  readonly ambiguousMembers: readonly { readonly token: string; readonly count: number }[];
  /** The words that named the date. */
  readonly dateToken: string | null;
};

export function parseQuickAdd(line: string, options: QuickAddOptions): QuickAdd {
  const { today, members, labels, ignoreTokens = [], ignoreDate = false } = options;
  const ignored = new Set(ignoreTokens.map((token) => token.toLowerCase()));
  const assignees = new Map<string, string>();
  const labelIds = new Set<string>();
  const newLabels = new Map<string, string>();
  const ambiguous = new Map<string, { readonly token: string; readonly count: number }>();

  /** Gives whether the word says something about the card, and so is no part of its title. */
  function read(word: string): boolean {
    const token = word.toLowerCase();
    const name = token.slice(1);
    if (!name || ignored.has(token)) return false;
    if (token.startsWith('#')) {
      const label = labels.find((each) => each.name.toLowerCase() === name);
      if (label) labelIds.add(label.id);
      else if (!newLabels.has(name)) newLabels.set(name, word.slice(1));
      return true;
    }
    if (!token.startsWith('@')) return false;
    const [found, ...others] = members.filter((member) => member.name.toLowerCase().startsWith(name));
    if (!found) return false;
    if (others.length === 0) assignees.set(found.pubkey.toLowerCase(), found.pubkey);
    else if (!ambiguous.has(token)) ambiguous.set(token, { token: word, count: others.length + 1 });
    return others.length === 0;
  }

  const words = wordsOf(line).filter((word) => !read(word));
  const isPlain = (word: string) => !/^[@#]/.test(word);
  const found = ignoreDate ? null : parseDateSuffix(words.filter(isPlain).join(' '), today);
  const matched = found?.matchedText ?? null;
  const dateToken = matched !== null && !ignored.has(matched.toLowerCase()) ? matched : null;
  for (let left = dateToken ? wordsOf(dateToken).length : 0; left > 0; left--) {
    words.splice(words.findLastIndex(isPlain), 1);
  }
  return {
    title: words.join(' '),
    dueDate: dateToken === null ? null : (found?.dueDate ?? null),
    assignees: [...assignees.values()],
    labelIds: [...labelIds],
    newLabels: [...newLabels.values()],
    ambiguousMembers: [...ambiguous.values()],
    dateToken,
  };
}
