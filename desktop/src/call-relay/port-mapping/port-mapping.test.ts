/*
 * Tests the NAT-PMP diagnostic from single packets up to the command. The packet tests compare
 * literal bytes, while the client and diagnostic tests talk over real UDP sockets on loopback to a
 * small gateway that answers by the protocol. Time comes from a clock passed in: a leaping one
 * runs through the long waits at once, and a fake one stands still until a test moves it. The last
 * test runs the command on a configuration file in a temporary folder.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { runMappingCheck } from './check.ts';
import { createNatPmpClient, exchangeDatagrams } from './client.ts';
import { diagnoseMappings, summariseMappingDiagnostic } from './diagnose.ts';
import { type MappingRequest, mappingRequest, readAddressReply, readMappingReply } from './packets.ts';

const PORT: MappingRequest = { protocol: 'udp', internalPort: 23_456, suggestedExternalPort: 0, lifetimeSeconds: 60 };

test('questions and answers are those of NAT-PMP', () => {
  // Version 0, operation 1, two reserved bytes, port 5ba0 (23,456), suggested port 0, and a
  // lifetime of 3c (60) seconds.
  expect(toHex(mappingRequest(PORT))).toBe('000100005ba000000000003c');
  expect(readMappingReply(fromHex('00810000000027105ba09c410000003c'), PORT)).toEqual({
    returned: { protocol: 'udp', internalPort: 23_456, externalPort: 40_001, lifetimeSeconds: 60 },
    epochSeconds: 10_000,
  });
  expect(readAddressReply(fromHex('0080000000000e10cb007109'))).toEqual({
    externalAddress: '203.0.113.9',
    epochSeconds: 3600,
  });
});

// Each row changes one or two fields of the good reply above: bytes 2 and 3 hold the result, 8 and
// 9 the internal port, 10 and 11 the external port, and the last four the lifetime.
test.each([
  ['a refusal', '00810002000027105ba09c410000003c', { code: 'ERR_GATEWAY', resultCode: 2 }],
  ['a refusal of another port', '00810002000027105ba19c410000003c', { code: 'ERR_RESPONSE', resultCode: undefined }],
  ['no external port', '00810000000027105ba000000000003c', { code: 'ERR_RESPONSE' }],
  ['a lease that has ended', '00810000000027105ba09c4100000000', { code: 'ERR_RESPONSE' }],
  ['an answer to something else', '00820000000027105ba09c410000003c', { code: 'ERR_RESPONSE' }],
])('%s is no mapping', (_name, reply, error) => {
  expect(() => readMappingReply(fromHex(reply), PORT)).toThrow(expect.objectContaining(error));
});

test.each<[string, Partial<MappingRequest>]>([
  ['all ports', { internalPort: 0 }],
  ['an end', { lifetimeSeconds: 0 }],
  ['more than a minute', { lifetimeSeconds: 61 }],
])('the program asks no gateway for %s', (_name, change) => {
  expect(() => mappingRequest({ ...PORT, ...change })).toThrow('Invalid NAT-PMP diagnostic configuration.');
});

/** A clock that leaps ahead when a caller waits long. */
function createLeapingClock(): Clock {
  let now = 0;
  return {
    nowMs: () => now,
    steadyMs: () => now,
    later(run, milliseconds) {
      // Only waits above ten seconds pass, each moving the time by its full length. Shorter ones,
      // such as a timeout of two seconds, do not fire, so a reply over the real socket cannot lose
      // against a clock that jumps.
      if (milliseconds > 10_000) {
        now += milliseconds;
        queueMicrotask(run);
      }
      return () => {};
    },
  };
}

type Gateway = {
  readonly clock: Clock;
  readonly lifetime?: number;
  readonly restartedAt?: number;
  readonly result?: number;
};

/** A gateway on loopback, and a client that is led there. */
async function startGateway({ clock, lifetime = 60, restartedAt = 0, result = 0 }: Gateway) {
  const gateway = createSocket('udp4').bind(0, '127.0.0.1');
  const asked: string[] = [];
  gateway.on('message', (request, { port }) => {
    asked.push(request.toString('hex'));
    // The address request has 2 bytes and gets a reply of 12; a mapping request gets 16. The
    // zeroed buffer already holds version 0 and result 0, so a configured refusal touches mapping
    // replies alone.
    const reply = Buffer.alloc(request.length === 2 ? 12 : 16);
    reply.writeUInt8((request[1] ?? 0) + 128, 1);
    const now = clock.steadyMs();
    // Seconds since the start of the gateway. With restartedAt at 40,000 it reports 5000 until
    // then and afterwards counts from 0 again, which is how a restart looks to a client.
    reply.writeUInt32BE(now >= restartedAt ? (now - restartedAt) / 1000 : 5000, 4);
    if (request.length === 2) reply.set([203, 0, 113, 9], 8);
    else {
      reply.writeUInt16BE(result, 2);
      reply.writeUInt16BE(request.readUInt16BE(4), 8);
      // The external port is one above the internal one, so 23,456 is given 23,457 and the report
      // must notice that the ports differ.
      reply.writeUInt16BE(request.readUInt16BE(4) + 1, 10);
      reply.writeUInt32BE(lifetime, 12);
    }
    gateway.send(reply, port);
  });
  // The port is known only once the socket is bound, and the exchange below reads it with each
  // question.
  await once(gateway, 'listening');
  onTestFinished(() => void gateway.close());
  const client = createNatPmpClient({
    sourceIp: '10.2.0.2',
    gatewayIp: '10.2.0.1',
    clock,
    // The client refuses loopback addresses, so it is made with private ones and its datagrams are
    // led to loopback here.
    exchange: (question) =>
      exchangeDatagrams({ ...question, source: '127.0.0.1', gateway: '127.0.0.1', port: gateway.address().port }),
  });
  return { client, asked };
}

const PORTS = { listenPort: 23_456, relayPorts: [23_460, 23_462] };

test('a gateway that grants and renews its ports is observed, and nothing is deleted', async () => {
  const clock = createLeapingClock();
  const { client, asked } = await startGateway({ clock });
  const report = await diagnoseMappings({ client, clock, ...PORTS });
  expect(summariseMappingDiagnostic(report)).toMatchObject({
    status: 'observed',
    mappingReplies: 8,
    renewalReplies: 4,
    portTranslationRequired: true,
    cleanup: { deletionSent: false, mappingsMayRemain: true },
  });
  // The address request is four hex digits long, so this leaves the mapping requests. Their last
  // eight digits are the lifetime, where a deletion would show as zeros instead of 3c.
  const mappings = asked.filter((request) => request.length > 4);
  expect(mappings.every((request) => request.endsWith('0000003c'))).toBe(true);
  // Index 4 is the fifth mapping request: four first requests come before it. Its suggested port
  // is 5ba1, or 23,457.
  expect(mappings.at(4)).toBe('000100005ba05ba10000003c'); // the renewal asks for the port that the first request was given
});

test.each<[string, Omit<Gateway, 'clock'>, string, object]>([
  ['was restarted meanwhile', { restartedAt: 40_000 }, 'ERR_EPOCH_CHANGED', { outcome: 'replied' }],
  ['grants too long', { lifetime: 120 }, 'ERR_LEASE', { outcome: 'replied' }],
  ['refuses', { result: 2 }, 'ERR_GATEWAY', { outcome: 'refused', resultCode: 2 }],
])('a gateway that %s ends the diagnostic', async (_name, faults, reason, attempt) => {
  const clock = createLeapingClock();
  const { client } = await startGateway({ clock, ...faults });
  const report = await diagnoseMappings({ client, clock, ...PORTS });
  expect(report).toMatchObject({ status: 'incomplete', reason, cleanup: { mappingsMayRemain: true } });
  // A restart and a long lease come in well-formed replies, so the last attempt still counts as
  // replied; the diagnostic rejects what they say. A result code makes the attempt itself refused.
  expect(report.attempts.at(-1)).toMatchObject(attempt);
});

test('a diagnostic that is called off ends at once, also while it waits', async () => {
  const stop = new AbortController();
  const clock = createFakeClock();
  const { client, asked } = await startGateway({ clock });
  const report = diagnoseMappings({ client, clock, ...PORTS, signal: stop.signal });
  // The fake clock is not moved, so after six requests the diagnostic sits in its wait and the
  // abort has to break that wait.
  await expect.poll(() => asked).toHaveLength(6);
  stop.abort();
  expect(await report).toMatchObject({ status: 'cancelled', reason: 'ERR_ABORTED' });
});

test('a client asks private addresses alone, and one question at a time', async () => {
  const clock = createFakeClock();
  const make = (sourceIp: string, gatewayIp: string, timeoutMs?: number) => () =>
    createNatPmpClient({ sourceIp, gatewayIp, clock, ...(timeoutMs !== undefined && { timeoutMs }) });
  for (const wrong of ['8.8.8.8', '127.0.0.1', '0.0.0.0', 'router.example']) {
    expect(make(wrong, '10.0.0.1')).toThrow('Invalid NAT-PMP');
    expect(make('10.0.0.2', wrong)).toThrow('Invalid NAT-PMP');
  }
  for (const time of [0, 1.5, 10_001]) expect(make('10.0.0.2', '10.0.0.1', time)).toThrow('Invalid NAT-PMP');

  const { client } = await startGateway({ clock });
  // Not awaited, so that the second question comes while this one is still open. The refusal of
  // the second must leave the first to finish.
  const first = client.externalAddress();
  await expect(client.externalAddress()).rejects.toMatchObject({ code: 'ERR_BUSY' });
  expect(await first).toMatchObject({ externalAddress: '203.0.113.9' });
});

test('a gateway without a NAT-PMP service counts as refusing, and a silent one is given up', async () => {
  const clock = createFakeClock();
  const silent = createSocket('udp4').bind(0, '127.0.0.1');
  await once(silent, 'listening');
  const { port } = silent.address();
  const at = { source: '127.0.0.1', gateway: '127.0.0.1', port, request: new Uint8Array(2), replyBytes: 12 };
  const heard = once(silent, 'message');
  const late = exchangeDatagrams({ ...at, timeoutMs: 2000, clock });
  // The promise rejects while the clock is being moved, before the expectation below listens to
  // it. Without this handler Node would report an unhandled rejection.
  late.catch(() => {});
  // Once the request has arrived the exchange is surely under way, so moving the clock by its full
  // timeout ends it.
  await heard;
  await clock.pass(2000);
  await expect(late).rejects.toMatchObject({ code: 'ERR_TIMEOUT' });
  silent.close();
  await once(silent, 'close');
  // Nothing listens on the port any more, so the system itself reports the refusal and the clock
  // need not move.
  await expect(exchangeDatagrams({ ...at, timeoutMs: 2000, clock })).rejects.toMatchObject({
    code: 'ERR_CONNECTION_REFUSED',
  });
});

test('the command checks its arguments before it asks a gateway', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-mapping-'));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
  const file = join(folder, 'owner.json');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const said: object[] = [];
  const check = async (config: object, ...more: string[]) => {
    await writeFile(file, JSON.stringify(config));
    return runMappingCheck(['--config', file, ...more], { output: (value) => said.push(value) });
  };
  const config = { sourceIp: '10.2.0.2', gatewayIp: '10.2.0.1', ...PORTS };
  expect(await check(config)).toBe(0);
  expect(said).toEqual([{ status: 'validated-only', networkRequests: 0, mappingCount: 4, routeQualified: false }]);
  // In turn: a key that is not known, a port that is too low, one relay port instead of two, and a
  // relay port equal to the listening port.
  const wrong = [{ more: 1 }, { listenPort: 80 }, { relayPorts: [23_460] }, { relayPorts: [23_456, 23_460] }];
  for (const change of wrong) expect(await check({ ...config, ...change })).toBe(1);
  // A report path is refused without --run, and with --run it may not name a file that exists. The
  // configuration is passed as that file, so the next lines can show that it was not overwritten.
  expect(await check(config, '--private-report', join(folder, 'new.json'))).toBe(1);
  expect(await check(config, '--run', '--private-report', file)).toBe(1);
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual(config);
  expect(said).toHaveLength(1);
});
