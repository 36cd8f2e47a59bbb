import { createPageFiles } from '../desktop/src/page-files.ts';
import { filesIn } from '../desktop/src/program-files.ts';
import { type Endpoints, ORIGIN } from '../lib/config/endpoints.ts';
import { startServer } from './local-server.ts';
import { PROGRAM_FOLDER } from './program.ts';
import { certificate } from './tls.ts';

/** Where links to boards lead. */
const BOARDS = '/j/plosket/';

const WITHIN_PROGRAM = "connect-src 'self'";
/** Outside the program, it also reads what a dashboard on the same computer tells of a card. */
const ALONE = `${WITHIN_PROGRAM} http://127.0.0.1:*`;

/** Serves the built boards page to browsers, with nearly the policy that it has in the program. Gives its address. */
export async function startBoardsPage(endpoints: Endpoints) {
  const pages = createPageFiles({ files: filesIn(PROGRAM_FOLDER), endpoints, loopbackSockets: false });
  const server = await startServer(0, certificate(), async ({ url = '', method = 'GET' }, response) => {
    const { pathname } = new URL(url, ORIGIN);
    const file = pathname === BOARDS ? `${BOARDS}embedded/index.html` : pathname;
    const reply = await pages.answerPageRequest({ url: ORIGIN + file, method });
    if (reply === 'network') return response.writeHead(404).end();
    const headers = Object.entries(reply.headers).map(([name, value]) => [
      name,
      value.replaceAll(ORIGIN, origin).replace(WITHIN_PROGRAM, ALONE),
    ]);
    response.writeHead(reply.status, Object.fromEntries(headers)).end(reply.body);
  });
  const origin = `https://${server.host}`;
  return { address: `${origin}${BOARDS}`, close: server.close };
}
