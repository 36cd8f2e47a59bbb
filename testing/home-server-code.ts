// npm run home-code: prints what pairs the home server that `npm start` runs. The code is good for ten minutes, and once.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { nodeSecret } from './home-node.ts';
import { homePairingCode } from './home-server.ts';

const local = join(import.meta.dirname, '../.local');
const { homeServer } = JSON.parse(readFileSync(join(local, 'services.json'), 'utf8'));
console.log(`Tovrel relays: ${homeServer}\nPairing code: ${homePairingCode(nodeSecret(join(local, 'home-server')))}`);
