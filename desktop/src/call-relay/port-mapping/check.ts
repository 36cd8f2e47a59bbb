/*
 * Runs the mapping check from the command line. The flags lead to a small JSON file, whose fields
 * and addresses are checked first; without `--run` it ends there, having sent nothing. With it, a
 * client for the configured gateway goes to the diagnosis, whose summary is printed, while the
 * full report goes only to the private file if one was named. Failures on the way end in one fixed
 * message and exit code 1.
 */
import { constants, open } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { hasExactly, isRecord } from '../../../../lib/check.ts';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { isPort } from '../node-lines.ts';
import { createNatPmpClient } from './client.ts';
import { diagnoseMappings, type MappingPorts, mappingPlan, summariseMappingDiagnostic } from './diagnose.ts';

/** `npm run mapping-check`: a person who knows their VPN's gateway looks whether it would forward ports to a call relay. */

type MappingConfig = MappingPorts & { readonly sourceIp: string; readonly gatewayIp: string };
type Flags = { readonly config: string; readonly run: boolean; readonly report: string | undefined };
/**
 * Lets a caller take the results as objects instead of printed JSON, and cancel a run that is
 * under way.
 */
type CheckNeeds = { readonly output?: (value: object) => void; readonly signal?: AbortSignal };

const LARGEST_FILE = 8192;

const HELP = `Usage: npm run mapping-check -- --config /absolute/owner.json [--run] [--private-report /absolute/new.json]
Default: validate only; no network traffic. --run explicitly requests short-lived
inbound mappings for the chosen spare ports and one renewal after 45 seconds.
Use only an owner-reviewed VPN source/gateway, without another forwarding manager.
No Wirrel server, public advertisement, deletion, home-route fallback or credentials.
Mapping replies do not prove ownership, external reachability or VPN confinement.
Requests use a 60-second lease; stop/cancel stops renewal and leaves expiry to the
gateway. Existing mappings may be returned or renewed. Review your VPN/ISP terms
and applicable laws. --private-report writes identifying tuples to a new 0600 file.`;

/** Gives the exit code. */
export async function runMappingCheck(args: readonly string[], needs: CheckNeeds = {}): Promise<number> {
  const { output = (value) => console.log(JSON.stringify(value)), signal } = needs;
  // Help is given only when it is the sole argument; beside other flags it counts as an unknown
  // one.
  if (args.length === 1 && (args[0] === '--help' || args[0] === '-h')) {
    console.log(HELP);
    return 0;
  }
  try {
    const { config: file, run, report: reportFile } = readFlags(args);
    const config = await loadMappingConfig(file);
    if (!run) {
      // Two listener mappings and one for each relay port: three relay ports make 5.
      const mappingCount = mappingPlan(config).length;
      output({ status: 'validated-only', networkRequests: 0, mappingCount, routeQualified: false });
      return 0;
    }
    // the report's file is opened before the gateway is asked, and an existing file is never overwritten
    const privateReport = reportFile === undefined ? undefined : await open(reportFile, 'wx', 0o600);
    try {
      const client = clientFor(config);
      const { listenPort, relayPorts } = config;
      const report = await diagnoseMappings({ client, clock: systemClock, signal, listenPort, relayPorts });
      output(summariseMappingDiagnostic(report));
      // A diagnosis that fails or is cancelled still gives a report instead of throwing, so what
      // was seen until then is written too.
      await privateReport?.writeFile(`${JSON.stringify({ ...report, configuration: config }, null, 2)}\n`);
      return report.status === 'observed' ? 0 : 1;
    } finally {
      await privateReport?.close();
    }
  } catch {
    // The error itself is not printed, because its text could contain a path from the command
    // line.
    console.error('Mapping check failed; inspect the owner configuration and private report path.');
    return 1;
  }
}

const clientFor = ({ sourceIp, gatewayIp }: MappingConfig) =>
  createNatPmpClient({ sourceIp, gatewayIp, clock: systemClock });

function readFlags(args: readonly string[]): Flags {
  const values = new Map<string, string>();
  for (let at = 0; at < args.length; at++) {
    const flag = args[at] ?? '';
    // Moves on past the value, so the loop’s own step reaches the next flag. A flag at the very
    // end has no value and is refused below.
    const value = flag === '--run' ? '' : args[++at];
    const isKnown = ['--config', '--run', '--private-report'].includes(flag) && !values.has(flag);
    if (!isKnown || value === undefined || (value !== '' && !isAbsolute(value)))
      throw new Error(`${flag} is not right`);
    values.set(flag, value);
  }
  const config = values.get('--config');
  const report = values.get('--private-report');
  const run = values.has('--run');
  // A report without `--run` is refused, since validation alone has nothing to write into it.
  if (!config || (report !== undefined && !run)) throw new Error('Something is missing');
  return { config, run, report };
}

/** Throws on anything but four fields that make sense. */
export async function loadMappingConfig(path: string): Promise<MappingConfig> {
  // Whatever goes wrong in here, from a missing file to a wrong port, becomes the same error with
  // the code `ERR_CONFIG`.
  try {
    const config = readConfig(JSON.parse(await readSmallFile(path)));
    clientFor(config); // the client refuses addresses that may not be asked
    return config;
  } catch {
    throw Object.assign(new Error('Invalid mapping diagnostic configuration.'), { code: 'ERR_CONFIG' });
  }
}

async function readSmallFile(path: string): Promise<string> {
  // a pipe in the file's place would make this program wait for ever
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    // Asks the open file and not its path, so the answer is about the very file that is read next.
    if (!(await file.stat()).isFile()) throw new Error('This is no file');
    // Asks for one byte more than is allowed: 8193 bytes read mean that the file is too large, and
    // 8192 that it just fits, without reading the rest.
    const { bytesRead, buffer } = await file.read(Buffer.alloc(LARGEST_FILE + 1));
    if (bytesRead > LARGEST_FILE) throw new Error('This file is too large');
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}

function readConfig(value: unknown): MappingConfig {
  if (!isRecord(value) || !hasExactly(value, ['sourceIp', 'gatewayIp', 'listenPort', 'relayPorts'])) {
    throw new Error('Other fields are wanted');
  }
  const { sourceIp, gatewayIp, listenPort, relayPorts } = value;
  if (typeof sourceIp !== 'string' || typeof gatewayIp !== 'string') throw new Error('An address is missing');
  if (!isPort(listenPort) || !Array.isArray(relayPorts) || !relayPorts.every(isPort)) throw new Error('No such port');
  const areRight = relayPorts.length >= 2 && relayPorts.length <= 4;
  // The ports must all differ. Listening on 5000 with relay ports 5001 and 5002 gives a set of 3,
  // which is 2 + 1; with 5000 and 5001 the set has only 2, and the file is refused.
  if (!areRight || new Set([listenPort, ...relayPorts]).size !== relayPorts.length + 1) throw new Error('Other ports');
  return { sourceIp, gatewayIp, listenPort, relayPorts };
}
