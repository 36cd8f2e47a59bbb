/**
 * Imports point one way. This script names each import that does not, also in a circle of subjects or files, and each mock of a
 * file that is not there. It fails then.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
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
  { package: /^(yjs|lib0)(\/|$)/, folder: 'lib/board/' },
  { package: /^ts-mls(\/|$)/, folder: 'lib/mls/engine/' },
];

/** Parts of the shell that only its own folder and the program's start may know. */
const SHELL_INSIDE = /^desktop\/src\/shell\/(chromium|linux|macos|windows)\//;
const MAY_KNOW_SHELL_INSIDE = /^desktop\/src\/(main\.ts$|shell\/)/;

const IMPORT = /(?:\bfrom|\bimport)\s*\(?\s*['"]([^'"]+)['"]/g;
/** When its file has moved, a test runs without the mock, and says nothing about it. */
const MOCK = /\bvi\s*\.\s*(?:mock|doMock|importActual)\s*(?:<[^(]*>)?\(\s*['"](\.[^'"?]+)/g;
const isTest = (file) => /(\.(test|page)|-fixture)\.tsx?$/.test(file);

/** Folders whose own folders are subjects. Two subjects never import each other, in however many steps. */
const WITH_SUBJECTS = /^((?:app\/src|lib|plosket\/src)\/[^/]+)/;

/** Subjects so large that the same holds for what lies in them. */
const LARGE_SUBJECTS = /^(lib\/(?:board|mls)\/[^/]+)/;

function problem({ file, specifier, target }) {
  if (target === null) {
    const kept = KEPT_PACKAGES.find((each) => each.package.test(specifier) && !file.startsWith(each.folder));
    return kept && `belongs to ${kept.folder}`;
  }
  const [from, to] = [file.split('/')[0], target.split('/')[0]];
  // where a rule is about places on the screen, its test needs the styles
  if (isTest(file) && (to === 'testing' || target.endsWith('.css'))) return undefined;
  if (isTest(file)) return allowed(from, to) ? undefined : `${from} may not know ${to}`;
  if (SHELL_INSIDE.test(target) && !MAY_KNOW_SHELL_INSIDE.test(file)) return 'only the shell knows its inside';
  return allowed(from, to) ? undefined : `${from} may not know ${to}`;
}

const allowed = (from, to) => from === to || MAY_IMPORT[from].includes(to);

function filesOf(folder) {
  try {
    return readdirSync(join(root, folder), { recursive: true })
      .map((name) => `${folder}/${name.split(sep).join('/')}`)
      .filter((file) => /\.(ts|tsx|mjs)$/.test(file));
  } catch (error) {
    if (error.code === 'ENOENT') return [];
    throw error;
  }
}

/** What a file names in places of this form. */
function namedIn(file, form) {
  return Array.from(readFileSync(join(root, file), 'utf8').matchAll(form), ([, specifier]) => ({
    file,
    specifier,
    target: specifier.startsWith('.')
      ? relative(root, resolve(root, dirname(file), specifier))
          .split(sep)
          .join('/')
      : null,
  }));
}

const subjectOf = (file) => WITH_SUBJECTS.exec(file ?? '')?.[1];
const partOf = (file) => LARGE_SUBJECTS.exec(file ?? '')?.[1];
const fileOf = (file) => file;

/** Of the ways between subjects, or files, that lead back to where they begin, gives one: for each of its steps an import. */
function circle(imports, placeOf) {
  const arrows = new Map();
  for (const each of imports) {
    const [from, to] = [placeOf(each.file), placeOf(each.target)];
    if (!from || !to || from === to || isTest(each.file)) continue;
    const arrow = arrows.get(`${from} ${to}`) ?? { from, to, imports: [] };
    arrow.imports.push(each);
    arrows.set(`${from} ${to}`, arrow);
  }
  const all = withoutEnds([...arrows.values()]).sort((a, b) => a.imports.length - b.imports.length);
  for (const first of all) {
    const back = wayBetween(first.to, first.from, all);
    if (!back) continue;
    return [first, ...back].map(({ from, to, imports: [step] }) => ({
      ...step,
      wrong: `is a step of a circle: ${from} needs ${to}`,
    }));
  }
  return [];
}

/** Leaves out what lies on no way back, since it needs nobody or nobody needs it. */
function withoutEnds(arrows) {
  const needing = new Set(arrows.map(({ from }) => from));
  const needed = new Set(arrows.map(({ to }) => to));
  const left = arrows.filter(({ from, to }) => needed.has(from) && needing.has(to));
  return left.length === arrows.length ? left : withoutEnds(left);
}

/** The fewest arrows that lead from one place to the other. */
function wayBetween(start, end, arrows) {
  const ways = new Map([[start, []]]);
  for (const [place, way] of ways) {
    if (place === end) return way;
    for (const arrow of arrows) if (arrow.from === place && !ways.has(arrow.to)) ways.set(arrow.to, [...way, arrow]);
  }
  return null;
}

const files = Object.keys(MAY_IMPORT).flatMap(filesOf);
const imports = files.flatMap((file) => namedIn(file, IMPORT));
const mocks = [...files, ...filesOf('tests'), ...filesOf('testing')].flatMap((file) => namedIn(file, MOCK));
const problems = [
  ...imports.map((each) => ({ ...each, wrong: problem(each) })).filter(({ wrong }) => wrong),
  ...circle(imports, subjectOf),
  ...circle(imports, partOf),
  ...circle(imports, fileOf),
  ...mocks
    .filter(({ target }) => !existsSync(join(root, target)))
    .map((each) => ({ ...each, wrong: 'is mocked and not there' })),
];

for (const { file, specifier, wrong } of problems) console.error(`${file}: '${specifier}' ${wrong}`);
if (problems.length) process.exitCode = 1;
