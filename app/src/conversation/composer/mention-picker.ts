import { begunMention, type MentionChoice, mentionChoices } from '../../../../lib/chat/mention-choices.ts';
import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import { writeAtCaret } from './write-at-caret.ts';

/** Those who may be meant at the caret. */
export type MentionList = {
  /** Where in the text the "@" stands. */
  readonly start: number;
  readonly choices: readonly MentionChoice[];
  /** The one that Enter takes. */
  readonly at: number;
};

export interface MentionPicker {
  readonly list: MentionList | null;
  /** The text or the caret has changed. */
  look(): void;
  /** Whether the key was meant for the list. */
  press(key: string): boolean;
  pick(index: number): void;
  close(): void;
}

export type MentionPickerNeeds = {
  box(): HTMLTextAreaElement;
  others(): readonly NamedMember[];
  onPick(choice: MentionChoice): void;
  /** The list is another one. */
  onChange(): void;
};

/** Finds people by the name that somebody begins to write after an "@". */
export function createMentionPicker({ box, others, onPick, onChange }: MentionPickerNeeds): MentionPicker {
  let list: MentionList | null = null;
  /** The list stays away until the person writes on or goes elsewhere. */
  let dismissedAt: string | null = null;
  const place = () => `${box().selectionStart} ${box().value}`;

  function show(next: MentionList | null): void {
    if (next === list) return;
    list = next;
    onChange();
  }

  function find(): MentionList | null {
    const { value, selectionStart, selectionEnd } = box();
    const begun = selectionStart === selectionEnd ? begunMention(value.slice(0, selectionStart)) : null;
    const choices = begun ? mentionChoices(begun.query, others()) : [];
    if (!begun || choices.length === 0) return null;
    const at = list?.start === begun.start ? Math.min(list.at, choices.length - 1) : 0;
    return { start: begun.start, choices, at };
  }

  function dismiss(): void {
    dismissedAt = place();
    show(null);
  }

  function pick(index: number): void {
    const choice = list?.choices[index];
    if (!list || !choice) return;
    const field = box();
    const caret = field.selectionStart;
    const space = /^\s/.test(field.value.slice(caret)) ? '' : ' ';
    field.setSelectionRange(list.start, caret);
    writeAtCaret(field, `@${choice.name}${space}`);
    onPick(choice);
    dismiss();
  }

  const keys: Readonly<Record<string, (shown: MentionList) => void>> = {
    ArrowDown: (shown) => show({ ...shown, at: (shown.at + 1) % shown.choices.length }),
    ArrowUp: (shown) => show({ ...shown, at: (shown.at || shown.choices.length) - 1 }),
    Enter: ({ at }) => pick(at),
    Tab: ({ at }) => pick(at),
    Escape: dismiss,
  };

  return {
    get list() {
      return list;
    },
    look() {
      if (dismissedAt === place()) return;
      dismissedAt = null;
      show(find());
    },
    press(key) {
      const act = keys[key];
      if (!list || !act) return false;
      act(list);
      return true;
    },
    pick,
    close: () => show(null),
  };
}
