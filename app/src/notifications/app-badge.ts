/** The number on the icon of a page that somebody has installed. The newest stays, however long the system takes for each. */
export function createAppBadge({ navigator }: Pick<Window, 'navigator'>): (count: number) => void {
  let last = Promise.resolve();
  return (count) => {
    // few browsers have it, and none does it for a page that is not installed
    last = last.then(() => navigator.setAppBadge?.(count)).catch(() => {});
  };
}
