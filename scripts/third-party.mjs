// Writes THIRD-PARTY.txt: the packages that are part of the program, with their licences. Run it after a change of them.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));

const parts = Object.entries(packages)
  .filter(([path, { dev, devOptional, optional }]) => path && !dev && !devOptional && !optional)
  .map(([path, { version, license }]) => {
    const folder = join(root, path);
    const texts = readdirSync(folder).filter((name) => /^(licen[cs]e|copying|notice)/i.test(name));
    const text = texts.map((name) => readFileSync(join(folder, name), 'utf8').trim()).join('\n\n');
    return `${path.replace(/^.*node_modules\//, '')} ${version} (${license})\n\n${text}`;
  });

const intro = 'Quendle contains these packages. Each stands under its own licence.';
writeFileSync(join(root, 'THIRD-PARTY.txt'), `${[intro, ...parts].join(`\n\n${'-'.repeat(80)}\n\n`)}\n`);
