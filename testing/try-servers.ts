// npm run try-servers -- [--wait <minutes>] [address…]: whether public servers do what the program needs of them.
import { parseArgs } from 'node:util';
import { BUILT_IN_ENDPOINTS, SERVERS_IN_RESERVE } from '../lib/config/endpoints.ts';
import { pause, systemClock } from '../lib/flow/clock.ts';
import { messageOf } from '../lib/message-of.ts';
import { type TriedServer, tryFileServer, tryRelay } from './tried-server.ts';

const { values, positionals } = parseArgs({
  args: process.argv.slice(2),
  allowPositionals: true,
  options: { wait: { type: 'string', default: '10' } },
});
const minutes = Number(values.wait);
if (!(minutes >= 0)) throw new Error('--wait takes a number of minutes');

const known = [BUILT_IN_ENDPOINTS, SERVERS_IN_RESERVE].flatMap((servers) => Object.values(servers).flat().map(String));
const named = positionals.length > 0 ? positionals : known.filter((address) => !address.startsWith('stun:'));

const failed = (error: unknown): TriedServer => ({
  took: 'nothing',
  passedOn: '',
  findsNames: '',
  refusals: [messageOf(error)],
  gaveBack: async () => '',
});
const tried = await Promise.all(
  [...new Set(named)].map(async (address) => {
    const isRelay = /^wss?:/.test(address);
    return { address, ...(await (isRelay ? tryRelay(address) : tryFileServer(address)).catch(failed)) };
  }),
);
if (minutes > 0) console.log(`Everything is sent. In ${minutes} minutes it is asked for again.`);
await pause(systemClock, minutes * 60_000);

console.table(
  await Promise.all(
    tried.map(async ({ address, took, passedOn, findsNames, gaveBack }) => ({
      server: address,
      took,
      'passed on': passedOn,
      'gave back': await gaveBack(),
      'finds names': findsNames,
    })),
  ),
);
for (const { address, refusals } of tried) for (const reason of refusals) console.log(`${address} ${reason}`);
