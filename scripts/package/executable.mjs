import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { build } from 'vite';
import { writeNodeManifest } from './node-program.mjs';
import { fetchPackage, importPackage } from './tools.mjs';

const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2';
const STRIP = { x64: 'x86_64-linux-gnu-strip', arm64: 'aarch64-linux-gnu-strip' };

/**
 * One executable of Node with the program and its pages inside: an open window goes on when a newer one takes its place.
 *
 * @param {{ part: Buffer, work: string, arch: 'x64' | 'arm64' }} options
 * @returns {Promise<string>} its path
 */
export async function makeLinuxExecutable({ part, work, arch }) {
  const program = join(work, 'quendle');
  copyFileSync(join(fetchPackage(`node-linux-${arch}`), 'bin/node'), program);
  chmodSync(program, 0o755);
  execFileSync(STRIP[arch], [program]); // before anything is put in, which it would take out again
  await putInside(program, part);
  return program;
}

export async function putInside(program, part) {
  const { default: postject } = await importPackage('postject', 'dist/api.js');
  await postject.inject(program, 'NODE_SEA_BLOB', part, { sentinelFuse: FUSE });
}

/**
 * What goes into an executable, the same for every system: the program's code, and in `files` what it reads of itself.
 *
 * @param {{ root: string, work: string, about: object }} options `dist` was built in `root`; `about` becomes the program's
 *   `package.json`
 * @returns {Promise<Buffer>}
 */
export async function makePart({ root, work, about }) {
  await build({
    configFile: false,
    logLevel: 'warn',
    root,
    ssr: { noExternal: true },
    // the main script of an executable is no module
    define: { 'import.meta.dirname': '__dirname' },
    build: {
      ssr: 'desktop/src/main.ts',
      outDir: work,
      emptyOutDir: false,
      target: 'node24',
      minify: true, // also takes out the names of folders
      rolldownOptions: { output: { format: 'cjs', codeSplitting: false, entryFileNames: 'main.cjs' } },
    },
  });
  const inside = join(work, 'files');
  for (const name of ['web', 'desktop/page', 'desktop/attachment-viewer']) {
    const filter = (file) => !file.endsWith('.map');
    cpSync(join(root, 'dist', name), join(inside, name), { recursive: true, filter });
  }
  writeFileSync(join(inside, 'package.json'), JSON.stringify(about));
  writeNodeManifest(root, inside, about.version);
  const files = readdirSync(inside, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const names = files.map(({ parentPath, name }) => relative(inside, join(parentPath, name))).sort();
  const settings = {
    // whatever stands in here changes the result: so the paths are relative
    main: 'main.cjs',
    output: 'part',
    assets: Object.fromEntries(names.map((name) => [name, `files/${name}`])),
    useCodeCache: true,
    disableExperimentalSEAWarning: true,
    execArgvExtension: 'none', // nobody changes from outside what Node does
  };
  writeFileSync(join(work, 'sea.json'), JSON.stringify(settings));
  // one version makes what another cannot read
  const node = join(fetchPackage(`node-linux-${process.arch}`), 'bin/node');
  const options = ['--random-seed=1', '--experimental-sea-config', 'sea.json']; // without it no two results are the same
  execFileSync(node, options, { cwd: work, stdio: 'ignore' });
  return readFileSync(join(work, 'part'));
}
