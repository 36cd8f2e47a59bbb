import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * What is built from which sources, and the script for it with its arguments. The mark lies among what was built, so that it
 * goes with it.
 *
 * @typedef {{ root: string, sources: string[], mark: string, build: string[] }} Product
 */

/** @param {Product} product */
export function isUpToDate(product) {
  return existsSync(product.mark) && readFileSync(product.mark, 'utf8') === stateOf(product);
}

/**
 * Builds in a process of its own: this one may become the program, which shall not carry the tools with it.
 *
 * @param {Product} product
 */
export function buildAndMark(product) {
  const state = stateOf(product); // as it was before: what changes meanwhile may be missing
  rmSync(product.mark, { force: true });
  const { status } = spawnSync(process.execPath, product.build, { cwd: product.root, stdio: 'inherit' });
  if (status !== 0) throw new Error('The build failed.');
  writeFileSync(product.mark, state);
}

/** Names, sizes and times of all files, in one short text. */
function stateOf({ root, sources }) {
  const hash = createHash('sha256');
  const paths = sources.map((source) => join(root, source)).filter((path) => existsSync(path));
  for (const path of paths) {
    const inside = statSync(path).isDirectory() ? readdirSync(path, { recursive: true }).sort() : [];
    for (const file of [path, ...inside.map((name) => join(path, name))]) {
      const { size, mtimeMs } = statSync(file);
      hash.update(`${file} ${size} ${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}
