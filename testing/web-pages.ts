/*
 * Serves files over HTTPS together with an `endpoints.json` made from the given endpoints. The two
 * starters differ in how they turn a URL path into a file name, and `answerFrom` makes the request
 * listener from either way of reading. `startWebFolder` also hands out that listener by itself.
 */
import type { RequestListener } from 'node:http';
import { extname } from 'node:path';
import { filesIn } from '../desktop/src/program-files.ts';
import type { Endpoints } from '../lib/config/endpoints.ts';
import { startServer } from './local-server.ts';
import { PROGRAM_FOLDER } from './program.ts';
import { certificate } from './tls.ts';

const PAGES = '/j/';

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
};

/** Serves the built pages to browsers, as any web server would. Gives the address of the chat page. */
export async function startWebPages(endpoints: Endpoints, files = filesIn(PROGRAM_FOLDER)) {
  // `/j/app.js` is read as `web/app.js`. A path outside `/j/` gives null, which ends as a 404.
  const server = await startServer(
    0,
    certificate(),
    answerFrom((path) => (path.startsWith(PAGES) ? files.read(`web/${path.slice(PAGES.length)}`) : null), endpoints),
  );
  return { address: `https://${server.host}${PAGES}`, close: server.close };
}

/** Shows a folder that somebody has uploaded, from the top of its host. */
export async function startWebFolder(folder: string, endpoints: Endpoints) {
  const files = filesIn(folder);
  const answer = answerFrom((path) => files.read(path.slice(1)), endpoints);
  const server = await startServer(0, certificate(), answer);
  return { host: server.host, answer, close: server.close };
}

function answerFrom(read: (path: string) => Promise<Uint8Array | null> | null, endpoints: Endpoints): RequestListener {
  return async ({ url = '' }, response) => {
    // The base only makes the relative URL parseable. The query falls away, so `/j/?a=1` becomes
    // `/j/index.html`.
    const { pathname } = new URL(url, 'https://localhost');
    const path = pathname.replace(/\/$/, '/index.html');
    // The endpoints come before the files, so a copy in the folder is not shown. A failed read
    // counts as a missing file, but an empty file is still an object and is answered with 200.
    const content = path === `${PAGES}endpoints.json` ? JSON.stringify(endpoints) : await read(path)?.catch(() => null);
    if (!content) response.writeHead(404).end();
    else response.writeHead(200, { 'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream' }).end(content);
  };
}
