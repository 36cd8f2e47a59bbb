import { type ComponentChildren, Fragment } from 'preact';
import { useRef, useState } from 'preact/hooks';
import type { IconName } from './icon-drawings.ts';
import { Icon } from './icons.tsx';
import { createTypedWord, nextMenuItem } from './menu-keys.ts';

export type MenuItem = {
  readonly label: string;
  /** A smaller line below the label. */
  readonly detail?: string;
  /** The keyboard shortcut of the item, such as "⌘I" or "Ctrl+I". */
  readonly shortcut?: string | undefined;
  readonly icon?: IconName;
  readonly id?: string;
  readonly danger?: boolean;
  /** The item can be read but not used. */
  readonly disabled?: boolean;
} & (
  | {
      run(): void;
      /** For a choice: whether it is selected. */
      readonly checked?: boolean;
      /** The item is a switch of its own, not one of several choices. */
      readonly toggle?: boolean;
    }
  /** The item opens a menu beside this one. */
  | { readonly id: string; readonly sections: () => MenuSections }
);

/** Sections are separated by a line. A section without items leaves no gap. */
export type MenuSections = readonly (readonly MenuItem[] | HeadedSection)[];

export type HeadedSection = { readonly heading: string; readonly items: readonly MenuItem[] };

type MenuButtonProps = {
  /** The id of the menu. */
  readonly id: string;
  /** Names the button and its menu. */
  readonly label: string;
  /** Screen readers read it after the label. */
  readonly description?: string | undefined;
  /** Called only while the menu is open, because a list may have a menu in each row. */
  readonly sections: () => MenuSections;
  readonly class?: string | undefined;
  /** The button is an item of another menu. */
  readonly isItem?: boolean;
  /** Arrow keys reach the button, and Tab skips it. */
  readonly isBesideRow?: boolean;
  /** A text below the items. */
  readonly note?: string;
  readonly children: ComponentChildren;
};

/** Menus keep this distance from the edges of the window. */
const EDGE_PX = 8;

/** A button with its menu. The engine keeps only one open, closes it on Escape or a press outside, and returns the focus. */
export function MenuButton({
  id,
  label,
  description,
  sections,
  class: look,
  isItem = false,
  isBesideRow,
  note,
  children,
}: MenuButtonProps) {
  const [isOpen, setOpen] = useState(false);
  const [typed] = useState(createTypedWord);
  const button = useRef<HTMLButtonElement>(null);
  const beginsAtEnd = useRef(false);

  function openByKey(event: KeyboardEvent): void {
    if (isItem || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return;
    event.preventDefault();
    beginsAtEnd.current = event.key === 'ArrowUp';
    if (!isOpen) button.current?.click();
  }

  function toggled({ newState, currentTarget }: ToggleEvent): void {
    const menu = currentTarget as HTMLElement;
    if (newState === 'open') {
      keepInWindow(menu);
      itemsIn(menu)
        .at(beginsAtEnd.current ? -1 : 0)
        ?.focus({ preventScroll: true });
    } else {
      setOpen(false);
      menu.removeAttribute('style');
      const { activeElement, body } = menu.ownerDocument;
      if (activeElement === body || menu.contains(activeElement)) button.current?.focus({ preventScroll: true });
    }
    beginsAtEnd.current = false;
  }

  return (
    <>
      <button
        {...(isItem && { role: 'menuitem' })}
        tabIndex={isItem || isBesideRow ? -1 : undefined}
        ref={button}
        class={look}
        type="button"
        popovertarget={id}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-label={label}
        aria-description={description}
        onKeyDown={openByKey}
      >
        {children}
      </button>
      <div
        id={id}
        class={isItem ? 'menu menuSub' : 'menu'}
        role="menu"
        aria-label={label}
        popover="auto"
        onBeforeToggle={({ newState }) => newState === 'open' && setOpen(true)}
        onToggle={toggled}
        onKeyDown={(event) => moveInMenu(event, typed)}
      >
        {isOpen && isItem && (
          <button class="menuBack" type="button" role="menuitem" tabIndex={-1} popovertarget={id}>
            ‹ Back
          </button>
        )}
        {isOpen && <Sections sections={sections()} />}
        {isOpen && note && <p class="menuNote hint">{note}</p>}
      </div>
    </>
  );
}

const Sections = ({ sections }: { readonly sections: MenuSections }) =>
  sections
    .map((section) => ('items' in section ? section : { heading: null, items: section }))
    .filter(({ items }) => items.length > 0)
    .map(({ heading, items }, place) => (
      <Fragment key={place}>
        {place > 0 && <hr />}
        {heading === null ? <Items items={items} /> : <Headed heading={heading} items={items} />}
      </Fragment>
    ));

const Items = ({ items }: { readonly items: readonly MenuItem[] }) =>
  items.map((item) => <Item key={item.label} {...item} />);

const Headed = ({ heading, items }: HeadedSection) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset is no part of a menu
  <div role="group" class="menu-part" aria-label={heading}>
    <p class="menuNote hint" aria-hidden="true">
      {heading}
    </p>
    <Items items={items} />
  </div>
);

function Item(item: MenuItem) {
  const { label, detail, icon, id, danger } = item;
  const look = danger ? 'danger' : undefined;
  const text = (
    <>
      {icon && <Icon name={icon} />}
      <span class="menuLabel" dir="auto">
        {label}
        {detail && <span class="hint menuDetail">{detail}</span>}
      </span>
    </>
  );
  if ('sections' in item) {
    return (
      <MenuButton id={item.id} label={label} sections={item.sections} class={look} isItem>
        {text}
        <Icon name="chevron" />
      </MenuButton>
    );
  }
  const { run, checked, toggle, disabled, shortcut } = item;
  const role = toggle ? 'menuitemcheckbox' : 'menuitemradio';
  return (
    <button
      id={id}
      class={look}
      type="button"
      {...(checked === undefined ? { role: 'menuitem' } : { role, 'aria-checked': checked })}
      {...(detail && { 'aria-label': label, 'aria-description': detail })}
      aria-disabled={disabled || undefined}
      aria-keyshortcuts={shortcut?.replace('⌘', 'Meta+').replace('Ctrl', 'Control')}
      tabIndex={-1}
      onClick={({ currentTarget }) => {
        if (disabled) return;
        outermost(currentTarget)?.hidePopover();
        run();
      }}
    >
      {text}
      {shortcut && (
        <span class="hint" aria-hidden="true">
          {shortcut}
        </span>
      )}
      {checked && <Icon name="check" />}
    </button>
  );
}

/**
 * Opens the menu of an element at the pointer, after a press with the secondary mouse button. For elements that contain a
 * `MenuButton`.
 */
export function openMenuHere(event: MouseEvent): void {
  const menu = (event.currentTarget as HTMLElement).querySelector<HTMLElement>('[role="menu"]');
  if (!menu) return;
  event.preventDefault();
  menu.hidePopover();
  place(menu, event.clientX, event.clientY);
  menu.showPopover();
}

/** The styles decide whether this position is used: a small window has no room for it. */
function place({ style }: HTMLElement, x: number, y: number): void {
  style.setProperty('--x', `${x}px`);
  style.setProperty('--y', `${y}px`);
}

/** The menu's size is known only once it is open. */
function keepInWindow(menu: HTMLElement): void {
  const { style, offsetWidth, offsetHeight } = menu;
  const [x, y] = ['--x', '--y'].map((name) => Number.parseFloat(style.getPropertyValue(name))) as [number, number];
  if (Number.isNaN(x)) return;
  const { clientWidth, clientHeight } = menu.ownerDocument.documentElement;
  const within = (at: number, most: number) => Math.max(EDGE_PX, Math.min(at, most - EDGE_PX));
  place(menu, within(x, clientWidth - offsetWidth), within(y, clientHeight - offsetHeight));
}

const menuOf = (element: Element | null) => element?.closest<HTMLElement>('[role="menu"]') ?? null;

function outermost(element: Element): HTMLElement | null {
  const menu = menuOf(element);
  const around = menu?.parentElement && outermost(menu.parentElement);
  return around ?? menu;
}

/** Leaves out the items of submenus. */
const itemsIn = (menu: HTMLElement) =>
  [...menu.querySelectorAll<HTMLElement>('[role^="menuitem"]:enabled')].filter(
    (item) => menuOf(item) === menu && item.checkVisibility(),
  );

/** Each menu handles the keys for its own items. The engine handles Enter, the space bar and Escape. */
function moveInMenu(event: KeyboardEvent, typed: ReturnType<typeof createTypedWord>): void {
  const { key, isComposing, ctrlKey, metaKey, altKey } = event;
  const menu = event.currentTarget as HTMLElement;
  const item = event.target as HTMLElement;
  if (isComposing || ctrlKey || metaKey || altKey || menuOf(item) !== menu) return;
  if (key === 'Tab') {
    // the focus returns to the button, and the key moves it on from there
    outermost(menu)?.hidePopover();
    return;
  }
  const items = itemsIn(menu);
  const next = nextMenuItem(
    key,
    items.indexOf(item),
    items.map(({ textContent }) => textContent),
    typed(event),
  );
  const opensMenu = key === 'ArrowRight' && item.ariaExpanded === 'false';
  const closes = key === 'ArrowLeft' && menu.classList.contains('menuSub');
  if (next === null && !opensMenu && !closes) return;
  event.preventDefault();
  if (opensMenu) item.click();
  else if (closes) menu.hidePopover();
  else if (next !== null) items[next]?.focus();
}
