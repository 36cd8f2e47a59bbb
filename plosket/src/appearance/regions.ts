import { hasDialog } from './shortcuts.ts';

/** The regions in their order on the page, each with the elements that can take the focus there. */
const REGIONS: readonly (readonly [region: string, ...targets: string[]])[] = [
  ['.board-header', ':is(a, button)'],
  ['.board-columns', '.card-item > [tabindex="0"]', ':is(.quick-add-form input, button)'],
  [':is(.cards-table, .cards-calendar)', ':is(select, button)'],
  ['.card-detail', '#card-detail-heading'],
];

/** Moves the focus to the next part of the board, or to the one before. */
export function cycleRegion(document: Document, backwards: boolean): void {
  if (hasDialog(document)) return;
  const regions = REGIONS.flatMap(([selector, ...targets]) => {
    const element = document.querySelector<HTMLElement>(selector);
    return element?.checkVisibility() ? [{ element, targets }] : [];
  });
  const from = regions.findIndex(({ element }) => element.contains(document.activeElement));
  const step = backwards ? -1 : 1;
  const next = from < 0 ? (backwards ? -1 : 0) : (from + step) % regions.length;
  const region = regions.at(next);
  if (!region) return;
  const { element, targets } = region;
  const visible = (selector: string) =>
    [...element.querySelectorAll<HTMLElement>(`${selector}:enabled, ${selector}:any-link`)].find((each) =>
      each.checkVisibility(),
    );
  const target = targets.map(visible).find(Boolean);
  if (!target) element.tabIndex = -1;
  (target ?? element).focus();
}
