import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { packagedNode } from '../../desktop/src/call-relay/node-program.ts';
import { filesIn } from '../../desktop/src/program-files.ts';
import { copyNodeProgram, writeNodeManifest } from './node-program.mjs';

test('a node that lies beside the built program comes into its packages', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-relay-'));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
  const place = join(folder, 'dist/artifacts/wirrel/win32-x64/wirrel');
  await mkdir(place, { recursive: true });
  await writeFile(join(place, 'wirrel-node.exe'), 'node');
  writeNodeManifest(folder, folder, '1.2.3');
  const resources = join(folder, 'resources');
  for (const key of ['win32-x64', 'linux-x64']) copyNodeProgram(folder, key, resources);
  const program = await packagedNode(filesIn(folder), resources, { platform: 'win32', arch: 'x64' });
  expect(await program?.find()).toBe(join(resources, 'wirrel', 'wirrel-node.exe'));
  expect(await packagedNode(filesIn(folder), resources, { platform: 'linux', arch: 'x64' })).toBeNull();
});
