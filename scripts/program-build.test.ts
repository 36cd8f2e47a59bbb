import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { buildAndMark, isUpToDate } from './build-when-changed.mjs';
import { programBuild } from './program-build.mjs';

test('the program is built anew once endpoints.json is there, names another host, or is gone', () => {
  const root = mkdtempSync(join(tmpdir(), 'quendle-build-'));
  onTestFinished(() => rmSync(root, { recursive: true, maxRetries: 5 }));
  const { folder, product } = programBuild(root, {});
  for (const place of [folder, 'scripts']) mkdirSync(join(root, place));
  writeFileSync(join(root, 'scripts/build.mjs'), '');
  const file = join(root, 'endpoints.json');
  const changes = [
    () => writeFileSync(file, '{ "host": "a.example.org" }'),
    () => writeFileSync(file, '{ "host": "chat.example.org" }'),
    () => rmSync(file),
  ];
  buildAndMark(product);
  for (const change of changes) {
    expect(isUpToDate(product)).toBe(true);
    change();
    expect(isUpToDate(product)).toBe(false);
    buildAndMark(product);
  }
});
