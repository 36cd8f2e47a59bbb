/*
 * Measures the People pane with a made-up list of follows: first showing it, then typing a series
 * of searches into its field. Each figure covers the synchronous work and the layout it causes,
 * not the painting. The pauses between steps lie outside the measured time.
 */
import { render } from 'preact';
import { openPane } from '../app/src/people/pane/pane-fixture.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import '../web/styles/tokens.css';
import '../web/styles/components.css';
import '../web/styles/people.css';

/**
 * Odd numbers are named Ann and even ones Ben, so these words narrow the list step by step, and
 * 'q' matches no name.
 */
const WORDS = ['a', 'an', 'ann', 'ann 1', 'ann 19', 'q'];

/** Until all is in its place. */
function time(change: () => void): number {
  const begin = performance.now();
  change();
  // Asking for a box makes the browser finish the layout now, inside the measured time.
  document.body.getBoundingClientRect();
  return performance.now() - begin;
}

/** Comes to People as somebody who follows so many, and looks for some of them. */
async function openPeople(count: number) {
  const follows = new Map(
    Array.from({ length: count }, (_, index) => {
      const name = `${index % 2 ? 'Ann' : 'Ben'} ${index}`;
      return [toHex(randomBytes(32)), name] as const;
    }),
  );
  const { list, pane, close } = openPane({ follows });
  list.style.cssText = 'display: flex; width: 320px; height: 800px';
  await new Promise((resolve) => setTimeout(resolve, 50));
  const opened = time(() => pane.setShown(true));
  const field = list.querySelector('input') as HTMLInputElement;
  const letters: number[] = [];
  for (const word of WORDS) {
    await new Promise((resolve) => setTimeout(resolve, 20));
    field.value = word;
    letters.push(time(() => field.dispatchEvent(new InputEvent('input', { bubbles: true }))));
  }
  // The same page is used for run after run, so the pane is taken down before the next one.
  render(null, list);
  close();
  return { opened, letters };
}

Object.assign(globalThis, { openPeople });
