// npm run node-link: prints what pairs the node at home that `npm start` runs. It is good for six minutes.
import { join } from 'node:path';
import { NODE_ORIGIN, nodeSecret } from './home-node.ts';
import { pairingLink } from './home-node-rooms.ts';

const folder = join(import.meta.dirname, '../.local/home-node');
console.log(pairingLink(nodeSecret(folder), NODE_ORIGIN, Math.floor(Date.now() / 1000)));
