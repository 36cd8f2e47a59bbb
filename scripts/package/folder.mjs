import { copyFileSync, cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { copyNodeProgram } from './node-program.mjs';
import { fetchPackage } from './tools.mjs';

/** Fills a folder with the installed program: its executable, and beside it what others read. Gives its `resources`. */
export function fillFolder(folder, { root, executable, version, arch }) {
  const resources = join(folder, 'resources');
  mkdirSync(resources, { recursive: true });
  copyFileSync(executable, join(folder, basename(executable)));
  copyFileSync(join(root, 'LICENSE'), join(resources, 'LICENSE'));
  copyFileSync(join(root, 'web/public/pwa-512x512.png'), join(resources, 'icon.png'));
  cpSync(join(root, 'compositors'), join(resources, 'drawing'), { recursive: true });
  writeFileSync(join(resources, 'THIRD-PARTY.txt'), thirdParty(root));
  writeFileSync(join(resources, 'app.json'), JSON.stringify({ version }));
  copyNodeProgram(root, executable.endsWith('.exe') ? 'win32-x64' : `linux-${arch}`, resources);
  return resources;
}

export const thirdParty = (root) =>
  [
    readFileSync(join(root, 'THIRD-PARTY.txt'), 'utf8'),
    'It runs on Node.js, which contains further packages:\n\n',
    readFileSync(join(fetchPackage(`node-linux-${process.arch}`), 'LICENSE'), 'utf8'),
  ].join(`\n${'-'.repeat(80)}\n\n`);
