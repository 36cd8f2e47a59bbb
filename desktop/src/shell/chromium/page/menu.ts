import type { Point } from '../../shell.ts';
import type { DrawnItem } from '../layer-messages.ts';
import { drawList, type Level, place, type Row } from './menu-list.ts';
import { Surface } from './surface.ts';

export type MenuNeeds = { readonly platform: string; choose(item: number): void };

/** An open menu with its submenus, for the pointer and for the keyboard. */
export class Menu {
  #cover: HTMLElement | null = null;
  #levels: Level[] = [];
  #before: Element | null = null;
  readonly #surface = new Surface({
    key: (event) => this.#key(event),
    press: (button) => this.#press(button),
    removed: () => this.close(),
  });

  constructor(private readonly needs: MenuNeeds) {
    this.#surface.root.addEventListener('pointermove', (event) => {
      const { target, movementX, movementY } = event as PointerEvent;
      // a menu that opens under a resting pointer is no choice
      if (target instanceof Element && (movementX || movementY)) this.#hover(target.closest('button'));
    });
  }

  get isOpen(): boolean {
    return this.#cover !== null;
  }

  /** Opens the bar across the top of the window, with the first item chosen, or the one with this access key opened. */
  openBar(items: readonly DrawnItem[], letter = ''): void {
    const level = this.#open('menubar', items);
    const named = level?.rows.find((row) => row.access && row.letter === letter);
    this.#focus(firstOf(level));
    if (named) this.#activate(named);
  }

  openAt(point: Point, items: readonly DrawnItem[]): void {
    const level = this.#open('menu', items);
    if (level) place(level.list, new DOMRect(point.x, point.y), 'beside');
  }

  /** Closes the menu. The focus goes back to where it was, so that an editing item finds its field. */
  close(): void {
    if (!this.#cover) return;
    this.#surface.close(this.#cover);
    this.#cover = null;
    this.#levels = [];
    if (this.#before instanceof HTMLElement) this.#before.focus({ preventScroll: true });
  }

  #open(role: 'menubar' | 'menu', items: readonly DrawnItem[]): Level | undefined {
    this.close();
    if (items.length === 0) return;
    this.#before = document.activeElement;
    this.#cover = document.createElement('div');
    this.#cover.className = 'cover';
    this.#cover.popover = 'manual';
    this.#surface.open(this.#cover);
    const level = this.#add(role, items);
    level.list.focus();
    if (this.#surface.root.activeElement) return level;
    this.close(); // a question is open, and all beside it is inert
  }

  #add(role: 'menubar' | 'menu', items: readonly DrawnItem[]): Level {
    const level = drawList(role, items, this.needs.platform);
    this.#cover?.append(level.list);
    this.#levels.push(level);
    return level;
  }

  #key(event: KeyboardEvent): void {
    event.preventDefault();
    const at = this.#focused();
    const step = (by: number) => this.#focus(neighbour(at.level, at.row, by));
    const keys: Record<string, () => void> = {
      ArrowDown: () => (at.inBar ? this.#enter(at.row, 1) : step(1)),
      ArrowUp: () => (at.inBar ? this.#enter(at.row, -1) : step(-1)),
      ArrowRight: () => (!at.inBar && at.row?.item.type === 'submenu' ? this.#enter(at.row, 1) : this.#turn(1)),
      ArrowLeft: () => (at.depth > (this.#hasBar ? 1 : 0) ? this.#leave(at.depth) : this.#turn(-1)),
      Home: () => this.#focus(firstOf(at.level)),
      End: () => this.#focus(neighbour(at.level, undefined, -1)),
      Enter: () => this.#activate(at.row),
      ' ': () => this.#activate(at.row),
      Escape: () => this.#leave(at.depth),
      Tab: () => this.close(),
      Alt: () => this.close(),
      F10: () => this.close(),
    };
    const act = keys[event.key];
    if (act) act();
    else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) this.#letter(event.key.toLowerCase());
  }

  /** A letter goes round the items that begin with it. An access key of only one item chooses that item. */
  #letter(letter: string): void {
    const { level, row } = this.#focused();
    const found = level?.rows.filter((each) => each.item.enabled && each.letter === letter) ?? [];
    const next = found[(row ? found.indexOf(row) + 1 : 0) % found.length];
    if (found.length === 1 && (next?.access || next?.item.type === 'submenu')) this.#activate(next);
    else this.#focus(next);
  }

  #press(button: HTMLElement | null): void {
    const { row, depth } = this.#find(button);
    const isOpenBar = depth === 0 && this.#hasBar && row?.button.ariaExpanded === 'true';
    if (!button) this.close();
    else if (isOpenBar) this.#focus(row);
    else this.#activate(row);
  }

  /** The bar follows the pointer only once one of its menus is open. */
  #hover(button: HTMLElement | null): void {
    const { row, depth } = this.#find(button);
    if (!row?.item.enabled || row.button.ariaExpanded === 'true') return;
    if (depth === 0 && this.#hasBar && this.#levels.length === 1) return;
    this.#focus(row);
    if (row.item.type === 'submenu') this.#show(row);
  }

  #activate(row: Row | undefined): void {
    this.#enter(row, 1);
    if (!row?.item.enabled || row.item.type === 'submenu') return;
    this.close();
    this.needs.choose(row.item.id);
  }

  /** Opens a submenu and goes to its first item, or with -1 to its last. */
  #enter(row: Row | undefined, from: 1 | -1): void {
    if (row?.item.type === 'submenu' && row.item.enabled) this.#focus(neighbour(this.#show(row), undefined, from));
  }

  #show(row: Row): Level {
    const { depth } = this.#find(row.button);
    this.#cut(depth + 1);
    row.button.ariaExpanded = 'true';
    const level = this.#add('menu', row.item.submenu);
    place(level.list, row.button.getBoundingClientRect(), depth === 0 && this.#hasBar ? 'below' : 'beside');
    return level;
  }

  /** Closes the list at this depth and goes back to the item that opened it. */
  #leave(depth: number): void {
    if (depth === 0) this.close();
    else this.#focus(this.#levels[depth - 1]?.rows.find(({ button }) => button.ariaExpanded === 'true'));
  }

  /** Goes to the neighbouring menu of the bar, and opens it if this one was open. */
  #turn(by: 1 | -1): void {
    const bar = this.#levels[0];
    if (!bar || !this.#hasBar) return;
    const wasOpen = this.#levels.length > 1;
    const current = bar.rows.find(({ button }) => button.ariaExpanded === 'true') ?? this.#focused().row;
    const next = neighbour(bar, current, by);
    this.#focus(next);
    if (wasOpen) this.#enter(next, 1);
  }

  #focus(row: Row | undefined): void {
    if (!row) return;
    this.#cut(this.#find(row.button).depth + 1);
    row.button.focus();
  }

  #cut(depth: number): void {
    for (const { list } of this.#levels.splice(depth)) list.remove();
    for (const { button, item } of this.#levels[depth - 1]?.rows ?? [])
      if (item.type === 'submenu') button.ariaExpanded = 'false';
  }

  get #hasBar(): boolean {
    return this.#levels[0]?.list.role === 'menubar';
  }

  #find(element: Element | null) {
    const depth = this.#levels.findIndex(({ list }) => list.contains(element));
    return { depth, row: this.#levels[depth]?.rows.find(({ button }) => button === element) };
  }

  #focused() {
    const { depth, row } = this.#find(this.#surface.root.activeElement);
    return { depth, row, level: this.#levels[depth], inBar: depth === 0 && this.#hasBar };
  }
}

/** The next item that can be chosen, in a ring; without a start the first, or backwards the last. */
function neighbour(level: Level | undefined, from: Row | undefined, by: number): Row | undefined {
  const rows = level?.rows.filter(({ item }) => item.enabled) ?? [];
  const start = from ? rows.indexOf(from) : by > 0 ? -1 : 0;
  return rows.at((start + by) % rows.length);
}

const firstOf = (level: Level | undefined) => neighbour(level, undefined, 1);
