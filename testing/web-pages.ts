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
  const server = await startServer(0, certificate(), async ({ url = '' }, response) => {
    const { pathname } = new URL(url, 'https://localhost');
    const file = pathname.slice(PAGES.length) || 'index.html';
    const content =
      file === 'endpoints.json' ? JSON.stringify(endpoints) : await files.read(`web/${file}`).catch(() => null);
    if (content === null) response.writeHead(404).end();
    else response.writeHead(200, { 'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream' }).end(content);
  });
  return { address: `https://${server.host}${PAGES}`, close: server.close };
}
