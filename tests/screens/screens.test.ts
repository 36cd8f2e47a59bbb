import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { Result } from 'axe-core';
import { expect, test } from 'vitest';
import type { Session } from '../../desktop/src/shell/chromium/connection.ts';
import { walkScreens } from './screens.ts';

/** Buttons such as "Move up" are called by what they move, too, and not in the order of their words. */
const RULES = { 'label-content-name-mismatch': { enabled: false } };

const axe = await readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** The roles of what takes the focus, and has no name that a screen reader could say. */
async function nameless(page: Session): Promise<readonly string[]> {
  const { nodes } = await page.send('Accessibility.getFullAXTree');
  const takesFocus = ({ properties = [] }: (typeof nodes)[number]) =>
    properties.some(({ name, value }) => name === 'focusable' && value.value === true);
  return nodes
    .filter((node) => !node.ignored && !node.name?.value && takesFocus(node))
    .map(({ role }) => String(role?.value))
    .filter((role) => role !== 'RootWebArea');
}

test('every screen can be read out, and used by the keyboard', async () => {
  const found: string[] = [];
  await walkScreens(async (name, ada) => {
    await ada.evaluate(`${axe}; null`);
    const violations = await ada.evaluate<Pick<Result, 'id' | 'nodes'>[]>(
      `axe.run({ rules: ${JSON.stringify(RULES)} }).then(({ violations }) => violations.map(({ id, nodes }) => ({ id, nodes })))`,
    );
    found.push(...violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${name}: ${id}: ${html}`)));
    found.push(...(await nameless(ada.shell.page())).map((role) => `${name}: no name: ${role}`));
  });
  expect(found).toEqual([]);
});
