import { execFile } from 'node:child_process';
import { createPrivateKey } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { makeSite } from '../scripts/package/site.mjs';

const run = promisify(execFile);
const root = resolve(import.meta.dirname, '..');

/** Public keys of the seeds 01… and 02…: copies that trust them are for tests only. */
export const TEST_KEYS = [
  '8a88e3dd7409f195fd52db2d3cba5d72ca6709bf1d94121bf3748801b40f6f5c',
  '8139770ea87d175f56a35466c34c7ecccb8d8a91b4ee37a25df60f5b8fc9b394',
];

/** The Ed25519 key of 32 times this byte. */
export const testKey = (seed: number) =>
  createPrivateKey({
    key: Buffer.concat([Buffer.from('302e020100300506032b657004220420', 'hex'), Buffer.alloc(32, seed)]),
    format: 'der',
    type: 'pkcs8',
  });

/** Makes a package the way a release does, and gives its path. */
export async function makePackage(form: string, version: string, out: string, origin: string): Promise<string> {
  const updates = ['--update-origin', origin, '--update-keys', TEST_KEYS.join()];
  const options = ['--light', '--version', version, '--out', out, ...updates];
  const { stdout } = await run(process.execPath, ['scripts/package.mjs', form, ...options], { cwd: root });
  return stdout.trim().split('\n').at(-1) as string;
}

/** Copies a package for Linux that was made just now, with a script in the place of the page's first module. */
export async function spoilPage(archive: string, script: string, out: string): Promise<void> {
  const assets = join(root, 'dist/web/assets');
  const first = (await readdir(assets)).find((name) => /^gate-.+\.js$/.test(name)) as string;
  const module = await readFile(join(assets, first));
  const folder = await mkdtemp(join(tmpdir(), 'quendle-spoilt-'));
  try {
    await run('tar', ['-xzf', archive, '-C', folder]);
    const program = join(folder, 'Quendle-linux-x64/quendle');
    const content = await readFile(program);
    const at = content.indexOf(module);
    if (at < 0) throw new Error('The package was made of other pages');
    content.fill(' ', at, at + module.length).write(script, at);
    await writeFile(program, content);
    await mkdir(out);
    await run('tar', ['-czf', join(out, basename(archive)), '-C', folder, 'Quendle-linux-x64']);
  } finally {
    await rm(folder, { recursive: true, maxRetries: 5 });
  }
}

/** Makes and signs the update server's folder from a folder of packages. */
export async function makeRelease(packages: string, site: string): Promise<void> {
  const key = `${site}.pem`;
  makeSite(packages, site);
  await writeFile(key, testKey(1).export({ format: 'pem', type: 'pkcs8' }));
  await run(process.execPath, [join(root, 'scripts/sign-release.mjs'), site, key]);
}
