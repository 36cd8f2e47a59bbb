/*
 * Clicks one link of each kind and checks whether its address is sent through the port or the
 * click is left to the page.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createLayerFixture } from './layer-fixture.ts';
import { startOutsideLinks } from './outside-links.ts';

const layer = createLayerFixture();
startOutsideLinks(layer.port);
layer.restore();

test.each([
  ['<a href="https://example.org/a">there</a>', 'https://example.org/a'],
  ['<a href="https://example.org/a" download>there</a>', 'https://example.org/a'],
  ['<a href="mailto:a@example.org">write</a>', 'mailto:a@example.org'],
  ['<a href="/other" target="_blank">new window</a>', `${location.origin}/other`],
  ['<a href="#part">within the page</a>', null],
  ['<a href="blob:nothing" download="a.txt">a file</a>', null],
  ['<a href="about:blank#x">a window that the page writes</a>', null],
  ['<a href="https://example.org/a" onclick="return false">the page follows it itself</a>', null],
])('%s', async (markup, outside) => {
  layer.sent.length = 0;
  document.body.innerHTML = markup;
  let prevented = false;
  // Notes whether the click was already prevented, then prevents it itself, so that a link left to
  // the page cannot lead the test away.
  const stay = (event: Event) => {
    prevented = event.defaultPrevented;
    event.preventDefault();
  };
  addEventListener('click', stay);
  await userEvent.click(document.querySelector('a') as HTMLElement);
  removeEventListener('click', stay);
  expect(layer.sent).toEqual(outside ? [{ is: 'outside', url: outside }] : []);
  // Not checked for the others, since the link with its own onclick is prevented as well.
  if (outside) expect(prevented).toBe(true);
});
