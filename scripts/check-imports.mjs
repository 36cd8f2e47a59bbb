/** Imports point one way. This script names each import that does not, and fails when there is one. */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';

const root = resolve(import.meta.dirname, '..');

/** What the files of a folder may import from other folders of the project. */
const MAY_IMPORT = {
  lib: [],
  'obrin-login': ['lib'],
  app: ['lib', 'obrin-login'],
  plosket: ['lib', 'obrin-login'],
  web: ['lib'],
  desktop: ['lib'],
};

/** Packages that only one folder may use. */
const KEPT_PACKAGES = [
  { package: /^@(noble|scure)\//, folder: 'lib/crypto/' },
  { package: /^(@jellybrick\/dbus-next|x11)$/, folder: 'desktop/src/shell/' },
];

/** Parts of the shell that only its own folder and the program's start may know. */
const SHELL_INSIDE = /^desktop\/src\/shell\/(chromium|linux)\//;
const MAY_KNOW_SHELL_INSIDE = /^desktop\/src\/(main\.ts$|shell\/)/;

const IMPORT = /(?:\bfrom|\bimport)\s*\(?\s*['"]([^'"]+)['"]/g;
const isTest = (file) => /(\.(test|page)|-fixture)\.tsx?$/.test(file);

function problem(file, specifier) {
  if (!specifier.startsWith('.')) {
    const kept = KEPT_PACKAGES.find((each) => each.package.test(specifier) && !file.startsWith(each.folder));
    return kept && `belongs to ${kept.folder}`;
  }
  const target = relative(root, resolve(root, dirname(file), specifier))
    .split(sep)
    .join('/');
  const [from, to] = [file.split('/')[0], target.split('/')[0]];
  if (isTest(file)) return to === 'testing' || allowed(from, to) ? undefined : `${from} may not know ${to}`;
  if (SHELL_INSIDE.test(target) && !MAY_KNOW_SHELL_INSIDE.test(file)) return 'only the shell knows its inside';
  return allowed(from, to) ? undefined : `${from} may not know ${to}`;
}

const allowed = (from, to) => from === to || MAY_IMPORT[from].includes(to);

const problems = Object.keys(MAY_IMPORT).flatMap((folder) => {
  let names = [];
  try {
    names = readdirSync(join(root, folder), { recursive: true });
  } catch (error) {
    if (error.code !== 'ENOENT') throw error;
  }
  return names
    .map((name) => `${folder}/${name.split(sep).join('/')}`)
    .filter((file) => /\.(ts|tsx|mjs)$/.test(file))
    .flatMap((file) =>
      [...readFileSync(join(root, file), 'utf8').matchAll(IMPORT)]
        .map(([, specifier]) => ({ file, specifier, wrong: problem(file, specifier) }))
        .filter(({ wrong }) => wrong),
    );
});

for (const { file, specifier, wrong } of problems) console.error(`${file}: '${specifier}' ${wrong}`);
if (problems.length) process.exitCode = 1;
