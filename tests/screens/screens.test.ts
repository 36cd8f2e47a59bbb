import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { Result } from 'axe-core';
import { expect, test } from 'vitest';
import { walkScreens } from './screens.ts';

/** Buttons such as "Move up" are called by what they move, too, and not in the order of their words. */
const RULES = { 'label-content-name-mismatch': { enabled: false } };

const axe = await readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

test('every screen can be read out, and used by the keyboard', async () => {
  const found: string[] = [];
  await walkScreens(async (name, ada) => {
    await ada.evaluate(`${axe}; null`);
    const violations = await ada.evaluate<Pick<Result, 'id' | 'nodes'>[]>(
      `axe.run({ rules: ${JSON.stringify(RULES)} }).then(({ violations }) => violations.map(({ id, nodes }) => ({ id, nodes })))`,
    );
    found.push(...violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${name}: ${id}: ${html}`)));
  });
  expect(found).toEqual([]);
});
