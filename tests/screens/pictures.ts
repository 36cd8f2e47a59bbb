import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type Ada, standsStill, walkScreens } from './screens.ts';

// npm run screens: pictures of every screen, as people with other windows, themes and eyes see it.

const FOLDER = resolve(import.meta.dirname, '../../dist/screens');

const VIEWS = [
  { name: 'light', theme: 'light', width: 900, height: 640, text: '100%' },
  { name: 'dark', theme: 'dark', width: 900, height: 640, text: '100%' },
  { name: 'wide', theme: 'light', width: 1600, height: 1000, text: '100%' },
  { name: 'phone', theme: 'dark', width: 390, height: 844, text: '100%' },
  { name: 'phone on its side', theme: 'light', width: 844, height: 390, text: '100%' },
  { name: 'largest text', theme: 'light', width: 900, height: 640, text: '150%' },
] as const;

async function takeIn(ada: Ada, { theme, width, height, text }: (typeof VIEWS)[number], file: string): Promise<void> {
  const { send } = ada.shell.page();
  await send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: theme }] });
  await send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false });
  await ada.evaluate(`document.documentElement.style.fontSize = '${text}'; new Promise(requestAnimationFrame)`);
  await standsStill(ada);
  await ada.takesPicture(file);
  await ada.evaluate(`document.documentElement.style.fontSize = ''`);
  await send('Emulation.clearDeviceMetricsOverride');
}

await rm(FOLDER, { recursive: true, force: true, maxRetries: 5 });
await mkdir(FOLDER, { recursive: true });
const rows: string[] = [];
await walkScreens(async (name, ada) => {
  const files = VIEWS.map((view) => `${name} ${view.name}.png`.replaceAll(' ', '-'));
  for (const [at, view] of VIEWS.entries()) await takeIn(ada, view, join(FOLDER, files[at] ?? ''));
  rows.push(`<h2>${name}</h2>${files.map((file) => `<img src="${file}" alt="${file}">`).join('')}`);
  console.log(name);
});
const style = '<style>img { max-width: 48%; max-height: 90vh; margin: 4px; border: 1px solid }</style>';
await writeFile(join(FOLDER, 'index.html'), `<!doctype html><meta charset="utf-8">${style}${rows.join('\n')}`);
console.log(`They lie in ${FOLDER}; index.html shows them side by side.`);
