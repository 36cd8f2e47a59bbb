/** Draws web/public/icon.svg as the picture that windows and notices show. Run it after every change of the mark. */
import { readFile, writeFile } from 'node:fs/promises';
import { chromium } from 'playwright';
import { findBrowser } from '../../desktop/src/shell/find-browser.mjs';

const SIZE = 512;
const pictures = new URL('../../web/public/', import.meta.url);

const drawing = await readFile(new URL('icon.svg', pictures), 'utf8');
const browser = await chromium.launch({ executablePath: findBrowser() });
const page = await browser.newPage({ viewport: { width: SIZE, height: SIZE } });
await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${drawing}`);
const picture = await page.screenshot({ omitBackground: true });
await browser.close();
await writeFile(new URL(`pwa-${SIZE}x${SIZE}.png`, pictures), picture);
