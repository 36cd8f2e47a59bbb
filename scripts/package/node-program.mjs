import { createHash } from 'node:crypto';
import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

// The program of the call relay does not belong to this project. Whoever has one puts it where a program that is built to try it
// looks as well.
const placesIn = (root) => join(root, 'dist/artifacts/wirrel');
const nameOn = (key) => (key.startsWith('win32-') ? 'wirrel-node.exe' : 'wirrel-node');

/** By this an installed program knows its node program, on each kind of computer. Not written while there is none. */
export function writeNodeManifest(root, folder, version) {
  const places = placesIn(root);
  const keys = existsSync(places) ? readdirSync(places).filter((key) => /^(linux|win32)-/.test(key)) : [];
  if (keys.length === 0) return;
  const digest = (key) =>
    createHash('sha256')
      .update(readFileSync(join(places, key, 'wirrel', nameOn(key))))
      .digest('hex');
  const helpers = Object.fromEntries(keys.sort().map((key) => [key, digest(key)]));
  writeFileSync(join(folder, 'wirrel-manifest.json'), JSON.stringify({ version, helpers }));
}

/** Puts the one for this kind of computer beside the installed program. */
export function copyNodeProgram(root, key, resources) {
  const place = join(placesIn(root), key, 'wirrel');
  if (existsSync(place)) cpSync(join(place, nameOn(key)), join(resources, 'wirrel', nameOn(key)));
}
