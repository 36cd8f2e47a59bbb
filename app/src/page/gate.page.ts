/*
 * Makes the text size setup throw, and checks that the person then reads the start problem with
 * its offer to try again.
 */
import { expect, test, vi } from 'vitest';

vi.mock('../shell/text-size.ts', () => ({
  createTextSize() {
    throw new Error('The first step fails');
  },
}));

test('a page that fails in its first step says so, and offers to try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await import('./gate.ts');
  await expect.poll(() => document.body.textContent).toMatch(/Quendle could not start.*Try again/s);
});
