import { createHash } from 'node:crypto';
import { cp, mkdir, readFile, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { build, normalizePath } from 'vite';
import { readOwnEndpoints } from './own-endpoints.mjs';
import { programBuild } from './program-build.mjs';

const { name, version, type } = JSON.parse(await readFile('package.json', 'utf8'));
const ownEndpoints = await readOwnEndpoints();
const common = { configFile: false, logLevel: 'warn' };
/** Everything lies on the person's own disk. */
const chunkSizeWarningLimit = Number.POSITIVE_INFINITY;
/** The engine that pages may count on. */
const target = 'chrome133';

const pageFolder = normalizePath(resolve('app/src'));
let neededAtStart;

/** Of the page's own code, the half that knows nothing of the page. */
function groundOf(id, modules) {
  if (!neededAtStart) {
    neededAtStart = new Set([`${pageFolder}/page/start.ts`]);
    for (const needed of neededAtStart) {
      for (const next of modules.getModuleInfo(needed)?.importedIds ?? []) neededAtStart.add(next);
    }
  }
  return neededAtStart.has(id) && !id.startsWith(`${pageFolder}/`) ? 'ground' : null;
}

/**
 * The window's first code: what opens the storage, and the page itself, in two halves that the engine reads side by side. What an open
 * room needs besides follows in one more file. Each question for a file costs more than what lies in it, up to half a megabyte.
 */
const FIRST_FILES = [
  { name: 'gate', test: /app[\\/]src[\\/]page[\\/]gate\.ts$/, priority: 3 },
  { name: groundOf, debugName: 'ground', priority: 2 },
  { name: 'start', test: /app[\\/]src[\\/]page[\\/]start\.ts$/, priority: 1 },
  { name: 'room-parts', test: /app[\\/]src[\\/]page[\\/]room-parts\.ts$/, priority: 0 },
];

/** The document's one module imports the page's own code at once: the engine fetches both side by side. */
const preloadStart = {
  name: 'preload-start',
  transformIndexHtml(_html, { bundle, chunk: gate }) {
    const start = Object.values(bundle).find(({ name }) => name === 'start');
    return [start.fileName, ...start.imports]
      .filter((file) => file !== gate.fileName && !gate.imports.includes(file))
      .map((file) => ({
        tag: 'link',
        injectTo: 'head',
        attrs: { rel: 'modulepreload', crossorigin: true, href: base + file },
      }));
  },
};

/** Where the pages are served. */
const base = '/j/';

/** What a build with private groups is made with. What is shipped has none of it. */
const GROUP_SETTINGS = [
  'MLS_INVITATION_PROFILE',
  'ACCOUNT_NETWORK_DEFAULT',
  'BROWSER_MLS_PREVIEW',
  'BROWSER_MLS_INVITATION_PREVIEW',
  'BROWSER_MLS_ADMIN_INVITATION_PREVIEW',
  'MIXED_INVITATION_LAB',
];
const { hasPrivateGroups, folder: dist } = programBuild('.');

/** They are in no other build, so THIRD-PARTY.txt does not name them. */
const ENGINE_PACKAGES = ['ts-mls', '@hpke/core', '@hpke/common'];

/** The engine for private groups is a file of its own. The page runs it only if it is this very one. */
async function buildEngine() {
  const [{ output }] = await build({
    ...common,
    publicDir: false,
    build: {
      write: false,
      target,
      lib: { entry: 'lib/mls/engine/engine.ts', formats: ['es'], fileName: 'qmls' },
      // the MLS library asks for the code of each cipher suite by itself
      rolldownOptions: { output: { codeSplitting: false } },
    },
  });
  return output[0].code;
}
const engine = hasPrivateGroups ? await buildEngine() : null;

const constants = {
  VERSION: version,
  HAS_PRIVATE_GROUPS: hasPrivateGroups,
  ...Object.fromEntries(GROUP_SETTINGS.filter((name) => process.env[name]).map((name) => [name, process.env[name]])),
  ...(engine && { QMLS_ENGINE: { 'qmls.js': createHash('sha256').update(engine).digest('hex') } }),
};
const define = Object.fromEntries(
  Object.entries(constants).map(([name, value]) => [`import.meta.env.${name}`, JSON.stringify(value)]),
);

/** The two pages share no files: each would run what the other's begin with. */
const page = (input, { isFirst = false, plugins = [], output = {} } = {}) =>
  build({
    ...common,
    root: 'web',
    base,
    define,
    plugins,
    build: {
      outDir: `../${dist}/web`,
      emptyOutDir: isFirst,
      copyPublicDir: isFirst,
      chunkSizeWarningLimit,
      target,
      sourcemap: true,
      modulePreload: { polyfill: false },
      rolldownOptions: { input, output },
    },
  });

/** One file with a fixed name and no imports: what the engine is handed as text, service workers, worklets. */
const single = (outDir, name, input) =>
  build({
    ...common,
    publicDir: false,
    build: {
      outDir,
      emptyOutDir: false,
      chunkSizeWarningLimit,
      target,
      rolldownOptions: { input, output: { format: 'iife', entryFileNames: `${name}.js` } },
    },
  });

/** What cuts people out of the camera's picture, each file under its digest: those that the camera's worker asks for. */
async function copyCameraRuntime() {
  const { files } = JSON.parse(await readFile('app/src/calls/camera/worker/camera-runtime-pin.json', 'utf8'));
  for (const [file, digest] of Object.entries(files)) {
    const content = await readFile(`node_modules/@litertjs/core/wasm/${file}`);
    if (createHash('sha256').update(content).digest('hex') !== digest) throw new Error(`${file} is not the pinned one`);
    await mkdir(`${dist}/web/camera-vision/runtime/${digest}`, { recursive: true });
    await writeFile(`${dist}/web/camera-vision/runtime/${digest}/${file}`, content);
  }
}

await page('web/index.html', {
  isFirst: true,
  plugins: [preloadStart],
  output: { codeSplitting: { groups: FIRST_FILES } },
});
await page('web/plosket/embedded/index.html');
await page('web/plosket/embedded/room.html');
// for browsers: meetings' links lead there
await page('web/n/weekly.html');
await page('web/docs/own-relay.html');
await copyCameraRuntime();
if (ownEndpoints) {
  // whose updates a copy trusts is part of the copy, and nobody reads it here
  const { updates: _, ...served } = ownEndpoints;
  await writeFile(`${dist}/web/endpoints.json`, JSON.stringify(served, null, 2));
}
if (engine) {
  await mkdir(`${dist}/web/qmls`);
  await writeFile(`${dist}/web/qmls/qmls.js`, engine);
  const texts = ENGINE_PACKAGES.map((name) => readFile(`node_modules/${name}/LICENSE`, 'utf8'));
  await writeFile(`${dist}/web/qmls/licences.txt`, (await Promise.all(texts)).join('\n'));
}
const licences = await Promise.all(['LICENSE', 'THIRD-PARTY.txt'].map((file) => readFile(file, 'utf8')));
await writeFile(`${dist}/web/licences.txt`, licences.join('\n'));
await build({
  ...common,
  build: {
    ssr: 'desktop/src/main.ts',
    outDir: `${dist}/desktop`,
    chunkSizeWarningLimit,
    target: 'node20',
    sourcemap: true,
  },
});
// for browsers: the desktop program serves no worker
await single(`${dist}/web`, 'sw', 'app/src/page/browser-worker.ts');
const scripts = `${dist}/desktop/page`;
await Promise.all([
  single(scripts, 'preload', 'desktop/src/bridge/preload.ts'),
  single(scripts, 'layer', 'desktop/src/shell/chromium/page/layer.ts'),
  single(scripts, 'main-world', 'desktop/src/shell/chromium/page/main-world.ts'),
]);
await cp('desktop/src/shell/chromium/page/layer.css', `${scripts}/layer.css`);
await cp('desktop/src/attachment-viewer', `${dist}/desktop/attachment-viewer`, { recursive: true });
await cp('compositors', `${dist}/compositors`, { recursive: true });
await writeFile(`${dist}/package.json`, JSON.stringify({ name, version, type }));
