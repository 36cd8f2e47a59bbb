const NEAR_THE_END_PX = 48;

/** Whether the person can see what comes into the conversation that scrolls there. */
export function isLookedAt(viewport: HTMLElement): boolean {
  const { ownerDocument: document, clientHeight } = viewport;
  return document.visibilityState === 'visible' && document.hasFocus() && clientHeight > 0;
}

export const isEndInSight = ({ scrollHeight, clientHeight, scrollTop }: HTMLElement): boolean =>
  scrollHeight - clientHeight - scrollTop <= NEAR_THE_END_PX;

/** The distance of an element from the upper edge of the conversation. */
export const topIn = (viewport: HTMLElement, element: Element): number =>
  element.getBoundingClientRect().top - viewport.getBoundingClientRect().top;

export function isInSight(viewport: HTMLElement, element: Element): boolean {
  const top = topIn(viewport, element);
  return top + element.clientHeight > 0 && top < viewport.clientHeight;
}
