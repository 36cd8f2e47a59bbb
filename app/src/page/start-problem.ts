import { showInPlace } from '../../../lib/ui/in-place.ts';
import { setUpUpdateNotice } from '../shell/update-notice.tsx';

/** The next version may have mended what fails, so its restart is offered here as well. */
export function showStartProblem(window: Window): void {
  const place = showInPlace(window, {
    title: 'Quendle could not start',
    words: 'Something in this window failed. Your rooms and messages are kept as they were.',
    again: () => window.location.reload(),
  });
  const { quendleDesktop: desktop } = window;
  if (!desktop) return;
  const element = place.appendChild(window.document.createElement('section'));
  element.className = 'notice update-notice';
  element.setAttribute('aria-label', 'Update');
  setUpUpdateNotice({ element, desktop, mayLoseWork: () => false });
}
