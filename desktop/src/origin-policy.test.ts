import { expect, test } from 'vitest';
import { createOriginPolicy, isExternalUrl, windowOpenAction } from './origin-policy.ts';

const { HOME, isAppUrl, appContentPolicy } = createOriginPolicy('https://app.example');

test('only the page itself counts as the page', () => {
  const others = ['/j', '/j/index.html', '/'].map((path) => `https://app.example${path}`);
  const foreign = ['https://u@app.example/j/', 'http://app.example/j/', 'blob:https://app.example/j/', '/j/', ''];
  expect([HOME, `${HOME}?x=1#a`].every(isAppUrl)).toBe(true);
  expect([...others, ...foreign].filter(isAppUrl)).toEqual([]);
});

test('an empty window belongs to the page, everything else to the browser', () => {
  expect(['', 'about:blank'].map(windowOpenAction)).toEqual(['own-window', 'own-window']);
  expect(['about:blank#x', HOME].map(windowOpenAction)).toEqual(['external', 'external']);
  const links = ['https://a.example/', 'http://a.example/', 'mailto:a@a.example', 'lightning:a@a.example'];
  const refused = [
    'https://u:p@a.example/',
    'file:///etc/passwd',
    'quendle://join#a',
    'javascript:alert(1)',
    'lightning:lnbc1',
    'a',
  ];
  expect([...links, ...refused].filter(isExternalUrl)).toEqual(links);
});

test('boards may be framed by the page, and the attachment viewer loads nothing but its own', () => {
  const page = appContentPolicy(HOME);
  expect(page).toBe(
    "default-src 'self'; script-src https://app.example/j/ 'wasm-unsafe-eval'; style-src 'self' 'unsafe-inline'; " +
      "img-src 'self' data: blob: https:; media-src 'self' blob: mediastream:; connect-src 'self' wss: https:; " +
      "worker-src https://app.example/j/; font-src 'self'; object-src 'none'; base-uri 'none'; form-action 'none'; " +
      'frame-src https://app.example/j/plosket/ https://app.example/j/attachment-frame.html; ' +
      "frame-ancestors 'none'",
  );
  expect(appContentPolicy(`${HOME}plosket/index.html`)).toBe(page.replace(/'none'$/, "'self'"));
  expect(appContentPolicy(`${HOME}attachment-frame.html?x#id=1`)).toBe(
    "default-src 'none'; script-src https://app.example/j/attachment-frame.js; " +
      'style-src https://app.example/j/attachment-frame.css; img-src https://attachment.invalid; ' +
      "media-src https://attachment.invalid; connect-src 'none'; object-src 'none'; base-uri 'none'; " +
      "form-action 'none'; frame-src 'none'; frame-ancestors 'self'",
  );
  for (const other of ['https://u@app.example/j/attachment-frame.html', 'https://a.example/j/plosket/', 'x']) {
    expect(appContentPolicy(other)).toBe(page);
  }
});
