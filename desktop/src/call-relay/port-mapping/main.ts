/*
 * Runs the mapping check with the command line's arguments and exits with its result.
 */
import { runMappingCheck } from './check.ts';

const stop = new AbortController();
// After the first signal its listener is gone, so a second one ends the process by default.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => stop.abort());
process.exit(await runMappingCheck(process.argv.slice(2), { signal: stop.signal }));
