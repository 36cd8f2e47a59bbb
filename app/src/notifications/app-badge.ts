import { createTurns } from '../../../lib/flow/turns.ts';

/** The number on the icon of a page that somebody has installed. The newest stays, however long the system takes for each. */
export function createAppBadge({ navigator }: Pick<Window, 'navigator'>): (count: number) => void {
  const inTurn = createTurns();
  return (count) => {
    // few browsers have it, and none does it for a page that is not installed
    inTurn(() => navigator.setAppBadge?.(count)).catch(() => {});
  };
}
