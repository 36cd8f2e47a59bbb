import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { filesIn, type ProgramFiles, readText } from '../desktop/src/program-files.ts';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { PROGRAM_FOLDER, startProgram } from '../testing/program.ts';
import { bareFlags, inNewFolder } from './start.ts';

/** Milliseconds from the arrival of the page's own code to `start()`: in the program, and in an empty page that nobody watches. */
export type ImportTime = { readonly program: number; readonly bare: number };

const files = filesIn(PROGRAM_FOLDER);

/**
 * Runs before the page's scripts. No module touches the document while it is imported, so whoever asks for the first element is
 * `start()`.
 */
const TIME_START = `globalThis.untilStart = new Promise((done) => {
  const { getElementById } = Document.prototype;
  Document.prototype.getElementById = function (id) {
    const now = performance.now();
    Document.prototype.getElementById = getElementById;
    const code = performance.getEntriesByType('resource').find(({ name }) => /\\/start-[^/]+\\.js$/.test(name));
    done(now - code.responseEnd);
    return this.getElementById(id);
  };
});
`;

/** By turns, each time in a new engine. */
export const timeImports = (runs: number): Promise<readonly ImportTime[]> =>
  inNewFolder(async (folder) => {
    const times: ImportTime[] = [];
    for (let run = 0; run < runs; run++) {
      const program = await importInProgram(join(folder, 'own'));
      times.push({ program, bare: await importInEmptyPage(join(folder, 'empty')) });
    }
    return times;
  });

async function importInProgram(profile: string): Promise<number> {
  const program = await startProgram({ profile, programFiles: timedFiles });
  try {
    return await program.evaluate<number>('untilStart');
  } finally {
    await program.close();
  }
}

const timedFiles: ProgramFiles = {
  async read(name) {
    if (name !== 'desktop/page/preload.js') return files.read(name);
    return new TextEncoder().encode(TIME_START + (await readText(files, name)));
  },
};

/** The program's own document, with its scripts and nothing else. It has to tell the time by itself. */
async function importInEmptyPage(profile: string): Promise<number> {
  const scripts = (await readText(files, 'web/index.html')).match(/<script .*<\/script>|<link rel="modulepreload".*>/g);
  const page = `<title>Empty</title><script>${TIME_START}untilStart.then((time) => fetch('/told/' + time))</script>`;
  let tell = (_milliseconds: number) => {};
  const told = new Promise<number>((resolve) => {
    tell = resolve;
  });
  const server = createServer(async ({ url = '' }, response) => {
    if (url.startsWith('/told/')) tell(Number(url.slice('/told/'.length)));
    const content = url === '/j/' ? page + scripts?.join('') : await files.read(url.replace('/j/', 'web/'));
    const type = url.endsWith('.js') ? 'text/javascript' : 'text/html';
    response.writeHead(content ? 200 : 404, { 'Content-Type': type }).end(content);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/j/`;
  const engine = spawn(findBrowser() ?? 'chromium', [...bareFlags(profile), '--headless', address], {
    stdio: 'ignore',
  });
  const ended = once(engine, 'exit');
  const endedEarly = ended.then(() => Promise.reject(new Error('The engine ended before it had imported the code')));
  try {
    return await Promise.race([told, endedEarly]);
  } finally {
    endedEarly.catch(() => {});
    engine.kill();
    await ended;
    server.close();
    server.closeAllConnections();
  }
}
