import { render, type VNode } from 'preact';
import { createLife, type Life } from '../flow/life.ts';

export type SheetOptions = {
  /** Of the dialog. Opened again while it is open, it stays as it is. */
  readonly id: string;
  /** The id of the heading that names it. */
  readonly label: string;
  /** For a question that everything else waits for: the id of its text, which is read out with the heading. */
  readonly alert?: string;
  /** What it is about, such as a room: the sheet closes with it. */
  readonly life?: { readonly signal?: AbortSignal };
  /** Selects what has the focus first, where that is not the first control below the title. */
  readonly focus?: string;
  /** `closerequest` where a press outside would lose what is typed or waited for: Escape still closes it then. */
  readonly closedBy?: 'any' | 'closerequest';
  /** In a wide window it stands at the page's side, where the person goes on using the page. */
  readonly atSide?: boolean;
  /** Runs once, when the sheet opens. Gives what stands in it or, if that changes, what draws it with each `redraw`. */
  view(sheet: Sheet): VNode | (() => VNode);
};

/** A dialog while it is open. What serves it registers here how it ends, and attempts that belong to it end with it. */
export interface Sheet extends Omit<Life, 'close'> {
  /** For what drawing alone cannot do, such as moving the focus. */
  readonly dialog: HTMLDialogElement;
  redraw(): void;
  /** May be called twice. The focus goes back to where it was, unless it is wanted for what opens now, such as a room. */
  close(how?: { readonly returnFocus: boolean }): void;
  /** Only buttons in the sheet close it until the work has ended: otherwise nobody would learn how it went. */
  stayOpenFor<T>(work: Promise<T>): Promise<T>;
}

/** The cross beside the title comes before it, and would close the sheet on Enter. */
const FIRST_CONTROL = '.sheet-head ~ * :is(button, input, select, textarea):enabled';

/** On a page behind the first one, Escape leads back as well. */
const BACK = '.sheet-head > [aria-label="Back"]';

const ROOM_BESIDE = '(width >= 900px)';

const openSheets = new WeakMap<Element, Sheet>();

/** Opens a dialog over the page. It is made for this one time, so that nothing of it stays behind. */
export function openSheet(document: Document, options: SheetOptions): Sheet {
  const { id, life, focus = FIRST_CONTROL, closedBy = 'any', atSide = false } = options;
  const same = document.getElementById(id);
  const before = same && openSheets.get(same);
  if (before?.dialog.open) return before;
  // Escape has closed it, and the event is still on its way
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
    // a press on the page is none outside of it there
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
  // it may be open again by now, in the other way
  dialog.addEventListener('close', () => dialog.open || sheet.close());
  dialog.addEventListener('keydown', (event) => {
    const isForMenu = dialog.querySelector(':popover-open') !== null;
    if (event.key !== 'Escape' || event.isComposing || isForMenu || pending > 0) return;
    const back = dialog.querySelector<HTMLElement>(BACK);
    if (back) {
      // the engine would close the sheet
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
 * The engine returns the focus by itself, unless what had it is gone. Gives what finds another place for it then: the button
 * of the menu that the sheet was opened from, or the first button that is left near by.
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
