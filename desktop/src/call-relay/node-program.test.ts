/*
 * Tests the search for the node program with real files in a temporary folder, which is made anew
 * for each test and removed afterwards. The manifest comes from memory, and the computer is a
 * fixed one, so the results do not depend on the machine that runs the tests.
 */
import { createHash } from 'node:crypto';
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { packagedNode, triedNode } from './node-program.ts';

const HERE = { platform: 'linux', arch: 'x64' };

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-relay-'));
});
afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

/**
 * Answers with the same manifest whatever name is asked for; null stands for a manifest that is
 * not there.
 */
const filesWith = (manifest: object | null) => ({
  read: async () => manifest && new TextEncoder().encode(JSON.stringify(manifest)),
});

test('an installed program starts the node that was packaged with it, and no other', async () => {
  const digest = createHash('sha256').update('node').digest('hex');
  const files = filesWith({ version: '0.4.1', helpers: { 'linux-x64': digest } });
  const program = await packagedNode(files, folder, HERE);
  // The manifest alone is enough to get a program. The file is read only by `find`, and anew at
  // each call, so the same object fails, succeeds and fails again here.
  await expect(program?.find()).rejects.toThrow('ENOENT');
  await mkdir(join(folder, 'wirrel'));
  const path = join(folder, 'wirrel', 'wirrel-node');
  await writeFile(path, 'node');
  expect(await program?.find()).toBe(path);
  // Has the same length and one other letter, so only the digest can tell the two apart.
  await writeFile(path, 'nodE');
  await expect(program?.find()).rejects.toThrow('does not match');
});

test.each<[string, object | null]>([
  ['no manifest', null],
  ['no node for this computer', { version: '0.4.1', helpers: { 'win32-x64': 'a'.repeat(64) } }],
  ['a digest in capitals', { version: '0.4.1', helpers: { 'linux-x64': 'A'.repeat(64) } }],
  ['a list of nodes', { version: '0.4.1', helpers: ['a'.repeat(64)] }],
])('a program with %s offers no relay', async (_name, manifest) => {
  expect(await packagedNode(filesWith(manifest), folder, HERE)).toBeNull();
});

test('a program that is being tried takes the node that is named, or lies beside it', async () => {
  expect(await triedNode(undefined, folder, HERE)).toBeNull();
  // A named path gives a program without being looked at; `find` then refuses it because it is not
  // absolute.
  await expect((await triedNode('wirrel-node', folder, HERE))?.find()).rejects.toThrow('No call relay helper');
  const place = join(folder, 'artifacts/wirrel/linux-x64/wirrel');
  await mkdir(place, { recursive: true });
  await writeFile(join(place, 'wirrel-node'), '');
  // `find` asks for the right to execute, which a newly written file does not have.
  await chmod(join(place, 'wirrel-node'), 0o700);
  expect(await (await triedNode(undefined, folder, HERE))?.find()).toBe(join(place, 'wirrel-node'));
});
