import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { checkVersion, earlierRunEnds } from './launch.ts';

test('an engine that is too old for the pages is refused, and says so', () => {
  expect(() => checkVersion('Chrome/132.0.6834.159')).toThrow('needs Chromium or Chrome 133 or newer. Version 132 is');
  for (const product of ['Chrome/133.0.6943.0', 'HeadlessChrome/156.0.8078.159']) checkVersion(product);
});

test.runIf(process.platform === 'linux')(
  'an engine that hangs is ended when its program was, so that the next program can open the profile',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'earlier-run-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const engine = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', '--', `--user-data-dir=${folder}`]);
    onTestFinished(() => void engine.kill('SIGKILL'));
    const ended = once(engine, 'exit');
    await once(engine, 'spawn');
    symlinkSync(`computer-${engine.pid}`, join(folder, 'SingletonLock'));
    await earlierRunEnds(folder, 200);
    expect(await ended).toEqual([null, 'SIGKILL']);
  },
);
