// npm run keeper: asks for a command as the dialog about private groups shows it, and has the home server that `npm start` runs
// carry it out. It also knows `yarneld witness retire --subject …`.
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { WebSocket } from 'ws';
import { nodeSecret } from './home-node.ts';
import { keeperOrder } from './home-server.ts';

const local = join(import.meta.dirname, '../.local');
const terminal = createInterface({ input: process.stdin, output: process.stdout });
const command = await terminal.question('What shall the home server do?\n');
terminal.close();

const { homeServer } = JSON.parse(readFileSync(join(local, 'services.json'), 'utf8'));
const line = new WebSocket(homeServer, { ca: readFileSync(join(local, 'certificate/certificate.pem')) });
await once(line, 'open').catch((cause: unknown) => {
  throw new Error('The home server does not answer. It runs as long as a Quendle that `npm start` has opened.', {
    cause,
  });
});
const order = keeperOrder(nodeSecret(join(local, 'home-server')), command.trim());
line.send(JSON.stringify({ order }));
const [answer] = await once(line, 'message');
line.close();
const { problem } = JSON.parse(String(answer));
console.log(problem ?? 'Done.');
process.exitCode = problem ? 1 : 0;
