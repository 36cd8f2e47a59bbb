import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser, missingBrowser } from './find-browser.mjs';

/** A computer with these commands. A snap's command leads to a program named "snap", or is a script that hands over to one. */
function createComputer(commands: Readonly<Record<string, 'program' | 'snap' | 'script'>>) {
  const top = mkdtempSync(join(tmpdir(), 'quendle-engines-'));
  onTestFinished(() => rmSync(top, { recursive: true, maxRetries: 5 }));
  const bin = join(top, 'bin');
  mkdirSync(bin);
  writeFileSync(join(top, 'snap'), '', { mode: 0o755 });
  for (const [name, kind] of Object.entries(commands)) {
    const text = kind === 'script' ? '#!/bin/sh\nexec /snap/bin/chromium "$@"\n' : '';
    if (kind === 'snap') symlinkSync(join(top, 'snap'), join(bin, name));
    else writeFileSync(join(bin, name), text, { mode: 0o755 });
  }
  return { env: { PATH: bin }, bin };
}

test('a person whose Chromium is a snap reads what helps, and does not install it again', () => {
  expect(missingBrowser('Chromium or Chrome', createComputer({}).env, 'linux')).toBe('Chromium or Chrome');
  const ubuntu = { chromium: 'snap', 'chromium-browser': 'script' } as const;
  const { env } = createComputer(ubuntu);
  expect(findBrowser(env, 'linux')).toBeNull();
  expect(missingBrowser('Chromium or Chrome', env, 'linux')).toMatch(/^Google Chrome \(.* is a snap/);
  const helped = createComputer({ ...ubuntu, 'google-chrome': 'program' });
  expect(findBrowser(helped.env, 'linux')).toBe(join(helped.bin, 'google-chrome'));
});
