import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startAgain } from './start-again.ts';

test('a new version that neither opens a window nor ends gives way to the installed one, and is gone by then', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'start-again-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const program = (name: string, script: string) => {
    const path = join(folder, name);
    writeFileSync(path, `#!/bin/sh\ncd '${folder}'\n${script}\n`, { mode: 0o755 });
    return path;
  };
  const next = program('next', 'echo $$ > pid\nmv pid next-runs\nexec sleep 600');
  const installed = program(
    'installed',
    'kill -0 $(cat next-runs) && echo both > said || echo "alone $1" > said\nmv said told',
  );
  await startAgain({ args: ['--link'], installed, next, opensWithin: 2000 });
  await expect.poll(() => readFileSync(join(folder, 'told'), 'utf8')).toBe('alone --link\n');
});
