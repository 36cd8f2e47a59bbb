import { begunMention, type MentionChoice, mentionChoices } from '../../../../lib/chat/mention-choices.ts';
import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import { type AgentModels, type ModelShortcut, modelShortcutChoices } from './model-shortcuts.ts';
import { writeAtCaret } from './write-at-caret.ts';

/** Those who may be meant at the caret, or the models with which they answer. */
export type MentionList = {
  /** Where in the text begins what a choice replaces. */
  readonly start: number;
  readonly choices: readonly (MentionChoice | ModelShortcut)[];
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
  models(): AgentModels | undefined;
  onPick(choice: MentionChoice): void;
  /** The list is another one. */
  onChange(): void;
};

/** Finds people by the name that somebody begins to write after an "@", and models after a "^". */
export function createMentionPicker({ box, others, models, onPick, onChange }: MentionPickerNeeds): MentionPicker {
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
    if (selectionStart !== selectionEnd) return null;
    const written = value.slice(0, selectionStart);
    const offered = written.includes('^') ? models() : undefined;
    const shortcuts = offered ? modelShortcutChoices(written, offered) : [];
    const begun = shortcuts.length > 0 ? { start: 0, query: '' } : begunMention(written);
    if (!begun) return null;
    const choices = shortcuts.length > 0 ? shortcuts : mentionChoices(begun.query, others());
    if (choices.length === 0) return null;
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
    writeAtCaret(field, ('label' in choice ? `@${choice.agent} ^${choice.id}` : `@${choice.name}`) + space);
    if (!('label' in choice)) onPick(choice);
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
