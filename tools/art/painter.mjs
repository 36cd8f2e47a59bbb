/** Draws SVG in the engine that the program uses: it has the program's font, and every filter. */
import { readFile } from 'node:fs/promises';
import { chromium } from 'playwright';
import { findBrowser } from '../../desktop/src/shell/find-browser.mjs';

const FONT = new URL('../../web/public/fonts/inter-latin.woff2', import.meta.url);

/**
 * `use` gets `paint(svg, width, height)`, which gives a PNG, and a square one without a height. Words that are longer than their
 * `data-longest` get smaller.
 */
export async function withPainter(use) {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage();
    const font = (await readFile(FONT)).toString('base64');
    await page.setContent(`<style>
      @font-face { font-family: Inter; font-weight: 100 900; src: url(data:font/woff2;base64,${font}) }
      body { margin: 0; font-family: Inter }
      svg { display: block }
    </style><main></main>`);
    return await use(async (svg, width, height = width) => {
      await page.setViewportSize({ width, height });
      await page.evaluate(
        async ([drawing, wide, high]) => {
          const main = document.querySelector('main');
          main.innerHTML = drawing;
          main.firstElementChild.setAttribute('width', wide);
          main.firstElementChild.setAttribute('height', high);
          await document.fonts.ready;
          for (const words of main.querySelectorAll('[data-longest]')) {
            const share = Math.min(1, words.dataset.longest / words.getComputedTextLength());
            words.setAttribute('font-size', share * words.getAttribute('font-size'));
          }
        },
        [svg, width, height],
      );
      return page.screenshot({ omitBackground: true });
    });
  } finally {
    await browser.close();
  }
}

/** A light line around a drawing keeps it apart from a dark ground. On a light one nobody sees it. */
export const withEdge = (
  drawing,
  width,
  opacity = 1,
) => `<filter id="edge" x="-10%" y="-10%" width="120%" height="120%">
    <feMorphology in="SourceAlpha" operator="dilate" radius="${width}"/>
    <feColorMatrix values="0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 0 0 0 ${opacity} 0"/>
    <feMerge><feMergeNode/><feMergeNode in="SourceGraphic"/></feMerge>
  </filter>
  <g filter="url(#edge)">${drawing}</g>`;
