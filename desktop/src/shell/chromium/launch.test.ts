import { expect, test } from 'vitest';
import { checkVersion } from './launch.ts';

test('an engine that is too old for the pages is refused, and says so', () => {
  expect(() => checkVersion('Chrome/132.0.6834.159')).toThrow('needs Chromium or Chrome 133 or newer. Version 132 is');
  for (const product of ['Chrome/133.0.6943.0', 'HeadlessChrome/156.0.8078.159']) checkVersion(product);
});
