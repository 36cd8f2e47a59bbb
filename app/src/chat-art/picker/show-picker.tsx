import { render } from 'preact';
import { PickerPanel, type PickerPanelProps } from './picker-panel.tsx';
import { type PickerPlace, placePicker } from './picker-place.ts';

/** Opens the picker beside what asked for it. Gives what ends it. */
export function showPicker({ store, clock, request, close }: Omit<PickerPanelProps, 'place'>): () => void {
  const { anchor, backTo } = request;
  const form = 'form' in request ? request.form : null;
  const { ownerDocument: document } = anchor;
  const view = document.defaultView as Window;
  const ended = new AbortController();
  const { signal } = ended;
  const root = document.body.appendChild(document.createElement('div'));
  let place: PickerPlace | null = null;

  function draw(): void {
    const next = placeIn(view, anchor, form);
    // a message that has left the log stands nowhere
    if (place && (!anchor.isConnected || areSame(next, place))) return;
    place = next;
    render(<PickerPanel store={store} clock={clock} request={request} place={place} close={close} />, root);
  }

  draw();
  const picker = root.firstElementChild as HTMLElement;
  picker.showPopover();
  // elsewhere a keyboard would cover half of the screen
  const hasKeyboard = view.matchMedia('(hover: hover) and (pointer: fine)').matches;
  const first = (hasKeyboard && picker.querySelector('input')) || picker.querySelector('button');
  first?.focus({ preventScroll: true });
  if (form) anchor.ariaExpanded = 'true';

  document.addEventListener('scroll', draw, { signal, capture: true, passive: true });
  view.addEventListener('resize', draw, { signal });
  for (const moved of ['resize', 'scroll']) view.visualViewport?.addEventListener(moved, draw, { signal });
  const grown = new ResizeObserver(draw);
  if (form) grown.observe(form);

  const isAt = (target: EventTarget | null, selector: string) => (target as Element | null)?.closest?.(selector);
  const goBack = (event: KeyboardEvent) => {
    // an open list of categories or colours closes first
    if (event.key !== 'Escape' || event.isComposing || isAt(event.target, 'dialog[open], option')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const back = picker.querySelector<HTMLElement>('.art-preview > button');
    if (back) back.click();
    else close();
  };
  document.addEventListener('keydown', goBack, { signal, capture: true });
  const pressBeside = ({ target }: PointerEvent) => {
    const isInside = [picker, form].some((each) => each?.contains(target as Node | null));
    if (!isInside && !isAt(target, 'dialog[open]')) close();
  };
  document.addEventListener('pointerdown', pressBeside, { signal, capture: true });

  return () => {
    ended.abort();
    grown.disconnect();
    render(null, root);
    root.remove();
    if (form) anchor.ariaExpanded = 'false';
    if (backTo.isConnected) backTo.focus({ preventScroll: true });
  };
}

function placeIn(view: Window, anchor: HTMLElement, form: HTMLElement | null): PickerPlace {
  // only a document that has left its window has none
  const { offsetLeft: left, offsetTop: top, width, height } = view.visualViewport as VisualViewport;
  return placePicker({
    view: { left, top, width, height },
    anchor: anchor.getBoundingClientRect(),
    composer: form?.getBoundingClientRect() ?? null,
  });
}

const areSame = (one: PickerPlace, other: PickerPlace) => JSON.stringify(one) === JSON.stringify(other);
