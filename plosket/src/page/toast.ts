import type { Clock } from '../../../lib/flow/clock.ts';

const SHORTEST_MS = 6_000;
const WORDS_A_SECOND = 12;

/** How long a sentence stays, so that it can be read. */
const readingTime = (text: string): number =>
  Math.max(SHORTEST_MS, Math.ceil(text.trim().split(/\s+/).length / WORDS_A_SECOND) * 1000);

/** A short sentence below the page, whatever is on screen. It stays while the person points at it. */
export function createToast(document: Document, clock: Pick<Clock, 'later'>): (text: string) => void {
  const toast = document.body.appendChild(document.createElement('p'));
  toast.className = 'toast';
  toast.role = 'status';
  let stop = () => {};

  function say(text: string): void {
    stop();
    toast.textContent = text;
    if (text) toast.tabIndex = 0;
    else toast.removeAttribute('tabindex');
  }
  function leave(): void {
    stop();
    stop = clock.later(() => say(''), readingTime(toast.textContent ?? ''));
  }
  for (const event of ['pointerenter', 'focusin']) toast.addEventListener(event, () => stop());
  for (const event of ['pointerleave', 'focusout']) toast.addEventListener(event, leave);
  return (text) => {
    say(text);
    if (text) leave();
  };
}
