// Makes packages that people can install: npm run package -- <form> [options]. The same commit gives the same bytes.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { runnerImport } from 'vite';
import { readOwnEndpoints } from './own-endpoints.mjs';
import { makeDebianPackage } from './package/debian.mjs';
import { makeLinuxExecutable, makePart } from './package/executable.mjs';
import { makeTarball } from './package/linux.mjs';
import { makeBundle } from './package/macos.mjs';
import { makeWebFolder } from './package/web.mjs';
import { makeWindowsExecutable, makeZip } from './package/windows.mjs';

/** Each form with the executable that it holds; the bundle has Node beside the program, and browsers need neither. */
const FORMS = {
  linux: [makeTarball, makeLinuxExecutable],
  debian: [makeDebianPackage, makeLinuxExecutable],
  windows: [makeZip, makeWindowsExecutable],
  macos: [makeBundle],
  web: [makeWebFolder],
};

const root = resolve(import.meta.dirname, '..');
process.env.NODE_ENV = 'production'; // or the pages would tell where their sources lay
process.chdir(root);
const { UPDATE_ORIGIN, UPDATE_KEYS } = await load('lib/config/endpoints.ts');
const { readEndpoints } = await load('lib/config/read-endpoints.ts');
const named = (await readOwnEndpoints()) ?? {};
const { updates: own } = named;
const { host } = readEndpoints(named);
const { name, version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    arch: { type: 'string', default: process.arch },
    out: { type: 'string', default: join(root, 'dist/packages') },
    version: { type: 'string', default: version },
    // parts of the program: nothing that a person sets later can send it elsewhere
    'update-origin': { type: 'string', default: own ? new URL(own.origin).origin : UPDATE_ORIGIN },
    'update-keys': { type: 'string', default: (own?.keys ?? UPDATE_KEYS).join() },
    // larger, and made sooner
    light: { type: 'boolean', default: false },
  },
});

if (!positionals.length || positionals.some((form) => !(form in FORMS)) || !['x64', 'arm64'].includes(values.arch)) {
  console.error(`Usage: npm run package -- ${Object.keys(FORMS).join('|')} [--arch x64|arm64] [--out <folder>]`);
  process.exit(1);
}

execFileSync(process.execPath, ['scripts/build.mjs'], { stdio: 'inherit' });
process.env.SOURCE_DATE_EPOCH ??= execFileSync('git', ['log', '-1', '--format=%ct'], {
  encoding: 'utf8',
}).trim();
const work = mkdtempSync(join(tmpdir(), 'quendle-package-'));
try {
  mkdirSync(values.out, { recursive: true });
  const updates = { origin: values['update-origin'], keys: values['update-keys'].split(',').filter(Boolean) };
  const about = { name, version: values.version, packaged: true, updates };
  const inside = newFolder('inside');
  const hasProgram = positionals.some((form) => form !== 'web');
  const part = hasProgram && (await makePart({ root, work: inside, about }));
  const { version, arch, light } = values;
  const out = resolve(values.out);
  const executables = new Map();
  for (const form of positionals) {
    const [makePackage, makeExecutable] = FORMS[form];
    if (makeExecutable && !executables.has(makeExecutable)) {
      const folder = newFolder(makeExecutable.name);
      executables.set(makeExecutable, await makeExecutable({ root, part, work: folder, version, arch }));
    }
    const executable = executables.get(makeExecutable);
    const file = await makePackage({
      root,
      work: newFolder(form),
      inside,
      executable,
      load,
      host,
      version,
      arch,
      out,
      light,
    });
    console.log(file);
  }
} finally {
  rmSync(work, { recursive: true });
}

function newFolder(name) {
  mkdirSync(join(work, name));
  return join(work, name);
}

/** A module of the program's own. */
async function load(path) {
  return (await runnerImport(join(root, path), { configFile: false })).module;
}
