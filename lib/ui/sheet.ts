import { render, type VNode } from 'preact';
import { createLife, type Life } from '../flow/life.ts';

export type SheetOptions = {
  /** The dialog's id. Opening it again while it is open changes nothing. */
  readonly id: string;
  /** The id of the heading that names the dialog. */
  readonly label: string;
  /** The id of a question's text, which screen readers read out with the heading. For a question that must be answered first. */
  readonly alert?: string;
  /** The room or other subject of the sheet, which closes with it. */
  readonly life?: { readonly signal?: AbortSignal };
  /** A selector for the control that gets the focus first, unless that is the first one below the title. */
  readonly focus?: string;
  /** `closerequest` when a press outside would lose typed text or an awaited result. Escape still closes it then. */
  readonly closedBy?: 'any' | 'closerequest';
  /** In a wide window the sheet stands at the page's side, and the person can go on using the page. */
  readonly atSide?: boolean;
  /** Runs once, when the sheet opens. Returns the contents or, if these change, a function that draws them with each `redraw`. */
  view(sheet: Sheet): VNode | (() => VNode);
};

/** A dialog while it is open. Its parts register here how they end, and the attempts that belong to it end with it. */
export interface Sheet extends Omit<Life, 'close'> {
  /** For tasks that drawing alone cannot do, such as moving the focus. */
  readonly dialog: HTMLDialogElement;
  redraw(): void;
  /**
   * May be called twice. The focus returns to its earlier place, unless `returnFocus` is false because the next screen, such as
   * a room, takes it.
   */
  close(how?: { readonly returnFocus: boolean }): void;
  /** Until the work has ended, only buttons in the sheet close it. Otherwise the person would not learn the result. */
  stayOpenFor<T>(work: Promise<T>): Promise<T>;
}

/** Skips the cross beside the title, because Enter on it would close the sheet. */
const FIRST_CONTROL = '.sheet-head ~ * :is(button, input, select, textarea):enabled';

/** On any page but the first one, Escape leads back like this button. */
const BACK = '.sheet-head > [aria-label="Back"]';

const ROOM_BESIDE = '(width >= 900px)';

const openSheets = new WeakMap<Element, Sheet>();

/** Opens a dialog over the page. It is created anew each time, so that nothing of it remains. */
export function openSheet(document: Document, options: SheetOptions): Sheet {
  const { id, life, focus = FIRST_CONTROL, closedBy = 'any', atSide = false } = options;
  const same = document.getElementById(id);
  const before = same && openSheets.get(same);
  if (before?.dialog.open) return before;
  // Escape has closed the old one, whose event has not arrived yet
  before?.close();

  const dialog = createDialog(document, options);
  const returnFocus = rememberFocus(document);
  const { signal, current, onClose, close: end } = createLife();
  let view: ReturnType<SheetOptions['view']> | null = null;
  let pending = 0;
  const wide = atSide ? (document.defaultView?.matchMedia(ROOM_BESIDE) ?? null) : null;
  const isAtSide = () => wide?.matches === true;

  function show(): void {
    dialog.classList.toggle('at-side', isAtSide());
    // at the side, a press on the page does not count as one outside the sheet
    dialog.closedBy = isAtSide() || pending > 0 ? 'none' : closedBy;
    if (isAtSide()) dialog.show();
    else dialog.showModal();
  }

  const sheet: Sheet = {
    dialog,
    signal,
    current,
    onClose,
    redraw() {
      if (current()) render(typeof view === 'function' ? view() : view, dialog);
    },
    close(how) {
      if (!current()) return;
      dialog.close();
      void end();
      render(null, dialog);
      dialog.remove();
      if (how?.returnFocus === false) (document.activeElement as HTMLElement | null)?.blur();
      else returnFocus();
    },
    async stayOpenFor(work) {
      pending++;
      dialog.closedBy = 'none';
      try {
        return await work;
      } finally {
        pending--;
        if (pending === 0 && !isAtSide()) dialog.closedBy = closedBy;
      }
    },
  };

  openSheets.set(dialog, sheet);
  // by now the dialog may be open again, in the other position
  dialog.addEventListener('close', () => dialog.open || sheet.close());
  dialog.addEventListener('keydown', (event) => {
    const isForMenu = dialog.querySelector(':popover-open') !== null;
    if (event.key !== 'Escape' || event.isComposing || isForMenu || pending > 0) return;
    const back = dialog.querySelector<HTMLElement>(BACK);
    if (back) {
      // otherwise the engine would close the sheet
      event.preventDefault();
      back.click();
    } else if (isAtSide()) sheet.close();
  });
  const showOtherWay = () => {
    dialog.close();
    show();
  };
  wide?.addEventListener('change', showOtherWay, { signal });
  life?.signal?.addEventListener('abort', () => sheet.close(), { signal });
  if (life?.signal?.aborted) sheet.close();
  else view = options.view(sheet);
  sheet.redraw();
  if (!current()) return sheet;
  document.body.append(dialog);
  const first = dialog.querySelector<HTMLElement>(focus);
  if (first) first.autofocus = true;
  show();
  return sheet;
}

function createDialog(document: Document, { id, label, alert, closedBy = 'any' }: SheetOptions): HTMLDialogElement {
  const dialog = document.createElement('dialog');
  dialog.id = id;
  dialog.className = 'sheet';
  dialog.closedBy = closedBy;
  dialog.setAttribute('aria-labelledby', label);
  if (alert) {
    dialog.role = 'alertdialog';
    dialog.setAttribute('aria-describedby', alert);
  }
  return dialog;
}

/**
 * The engine returns the focus by itself, unless the focused element is gone. Returns a function that then finds another place:
 * the button of the menu from which the sheet was opened, or the first button that is left nearby.
 */
function rememberFocus(document: Document): () => void {
  const from = document.activeElement as HTMLElement | null;
  const around: HTMLElement[] = [];
  for (let at = from; at; at = at.parentElement) {
    const menuButton = at.popover && document.querySelector<HTMLElement>(`[popovertarget="${at.id}"]`);
    around.push(at, ...(menuButton ? [menuButton] : []));
  }
  const takesFocus = (element: HTMLElement) => {
    element.focus({ preventScroll: true });
    return document.activeElement === element;
  };
  return () => {
    if (document.activeElement !== document.body || from?.checkVisibility()) return;
    around.some((element) => takesFocus(element) || [...element.querySelectorAll('button')].some(takesFocus));
  };
}
