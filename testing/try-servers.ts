// npm run try-servers -- [--wait <minutes>] [address…]: whether servers do what the program needs of them. Without addresses it asks
// those that `endpoints.json` names, the host too, or the built-in ones.
import { existsSync, readFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { BUILT_IN_ENDPOINTS, type Endpoints, SERVERS_IN_RESERVE } from '../lib/config/endpoints.ts';
import { mistakeInEndpoints, readEndpoints } from '../lib/config/read-endpoints.ts';
import { pause, systemClock } from '../lib/flow/clock.ts';
import { messageOf } from '../lib/message-of.ts';
import { parseJson } from '../lib/parse-json.ts';
import { problemsOfHost } from './tried-host.ts';
import { type TriedServer, tryFileServer, tryRelay } from './tried-server.ts';

const { values, positionals } = parseArgs({
  args: process.argv.slice(2),
  allowPositionals: true,
  options: { wait: { type: 'string', default: '10' } },
});
/**
 * `--wait 0.5` is half a minute. Text becomes NaN, which fails every comparison, so the negated
 * check below refuses it together with negative numbers.
 */
const minutes = Number(values.wait);
if (!(minutes >= 0)) throw new Error('--wait takes a number of minutes');

const OWN = 'endpoints.json';

/** What the program is built with. */
function ownEndpoints(): Endpoints {
  if (!existsSync(OWN)) return BUILT_IN_ENDPOINTS;
  const file = parseJson(readFileSync(OWN, 'utf8'));
  const mistake = mistakeInEndpoints(file);
  if (mistake) throw new Error(`${OWN}: ${mistake}`);
  return readEndpoints(file) ?? BUILT_IN_ENDPOINTS;
}

const serversOf = ({ relays, profileRelays = [], inboxRelays = [], searchRelay, fileServers }: Endpoints) => [
  ...relays,
  ...profileRelays,
  ...inboxRelays,
  ...(searchRelay === undefined ? [] : [searchRelay]),
  ...fileServers,
];

/**
 * Read even when addresses are given, so a mistake in the file stops the run in that case too.
 */
const own = ownEndpoints();
/**
 * Compares the arrays by identity: without a file, `ownEndpoints` hands back the built-in object
 * itself, and the servers in reserve are asked as well.
 */
const isBuiltIn = own.relays === BUILT_IN_ENDPOINTS.relays;
const known = [...serversOf(own), ...(isBuiltIn ? serversOf(SERVERS_IN_RESERVE) : [])];
const named = positionals.length > 0 ? positionals : known;
if (positionals.length === 0 && own.host !== undefined) {
  const problems = await problemsOfHost(own.host, fetch);
  for (const problem of problems) console.log(`${own.host} ${problem}`);
  if (problems.length === 0) console.log(`${own.host} shows the pages: links open there.`);
}

/**
 * Gives a failed trial the shape of any other, so that one dead server does not reject the
 * `Promise.all` and take the other results with it.
 */
const failed = (error: unknown): TriedServer => ({
  took: 'nothing',
  passedOn: '',
  findsNames: '',
  refusals: [messageOf(error)],
  gaveBack: async () => '',
});
/**
 * The set asks an address once even if it has several roles, such as relay and search relay. The
 * trials run side by side, and the wait starts when the slowest has ended.
 */
const tried = await Promise.all(
  [...new Set(named)].map(async (address) => {
    // Any address without `ws:` or `wss:` in front is tried as a file server.
    const isRelay = /^wss?:/.test(address);
    return { address, ...(await (isRelay ? tryRelay(address) : tryFileServer(address)).catch(failed)) };
  }),
);
if (minutes > 0) console.log(`Everything is sent. In ${minutes} minutes it is asked for again.`);
// The default of 10 makes 600 000 ms. Relay connections stay open meanwhile, until `gaveBack`
// closes them.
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
