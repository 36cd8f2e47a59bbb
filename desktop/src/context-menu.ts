/*
 * Turns the description of a click into menu items. Spelling, editing and link items are built as
 * separate sections, and the sections that are left are joined with separators. Editing items
 * carry only a role, while the others call back into `actions`.
 */
import type { ContextClick, MenuItem } from './shell/shell.ts';

export type ContextActions = {
  replaceMisspelling(word: string): void;
  copyLink(url: string): void;
  openLink(url: string): void;
};

/** The items of a right-click. Items that do not apply are left out rather than greyed out, so there may be none. */
export function buildContextMenuTemplate(click: ContextClick, actions: ContextActions): readonly MenuItem[] {
  const spelling = click.suggestions.map((word) => ({ label: word, click: () => actions.replaceMisspelling(word) }));
  const canPaste = click.editable && click.canPaste;
  const editing: readonly (MenuItem | false)[] = [
    click.canCut && { role: 'cut' },
    click.canCopy && { role: 'copy' },
    canPaste && { role: 'paste' },
    canPaste && { role: 'pasteAndMatchStyle' },
    click.canSelectAll && { role: 'selectAll' },
  ];
  const link = isHttpUrl(click.link) && [
    { label: 'Copy Link', click: () => actions.copyLink(click.link) },
    { label: 'Open Link', click: () => actions.openLink(click.link) },
  ];
  const sections = [spelling, editing.filter((item) => item !== false), link || []];
  // Empty sections go before separators are placed, so `index` counts only kept ones and no
  // separator comes first or last. Two suggestions and a web link without editing give 2 + 1 + 2 =
  // 5 items.
  return sections
    .filter((section) => section.length > 0)
    .flatMap((section, index) => (index > 0 ? [{ type: 'separator' as const }, ...section] : section));
}

/**
 * `canParse` has to come first, since `new URL` throws on text that does not parse.
 */
export const isHttpUrl = (value: string): boolean =>
  URL.canParse(value) && ['http:', 'https:'].includes(new URL(value).protocol);
