import { expect, test } from 'vitest';
import { canBuildWith } from './node-version.mjs';

test.each([
  ['18.20.4', false], // the one of Debian 12
  ['20.18.1', false],
  ['20.19.0', true],
  ['22.9.0', false],
  ['22.12.0', true],
  ['24.0.0', true],
])('with Node %s, a person can start the program: %s', (version, canBuild) => {
  expect(canBuildWith(version)).toBe(canBuild);
});
