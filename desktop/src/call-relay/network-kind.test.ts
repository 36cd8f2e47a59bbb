/*
 * Tests how a network is classed from the address in use and the interface that holds it, and how
 * a gateway is asked for its public address. The first part uses a stub probe. The second talks to
 * a real UDP socket on the loopback address, with a fake clock for the waiting.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { classifyNetwork, probeNatPmp } from './network-kind.ts';

const table = (name: string, address: string) => ({ lo: [{ address: '127.0.0.1' }], [name]: [{ address }] });

test.each([
  ['eth0', '192.168.1.20', null, 'direct'],
  ['wg0', '10.2.0.2', '10.2.0.1', 'vpn-forwarding'],
  ['wg0', '10.2.0.1', null, 'vpn'],
  ['ppp0', '203.0.113.9', null, 'vpn'], // a modem that dials by itself: its neighbour is a stranger
])('%s with %s asks %s, and is %s', async (name, bind, asked, kind) => {
  const probe = vi.fn(async () => '203.0.113.9');
  expect(await classifyNetwork(bind, probe, table(name, bind))).toMatchObject({ kind });
  expect(probe.mock.calls).toEqual(asked ? [[asked, bind]] : []);
});

test('a VPN whose gateway does not answer forwards no ports', async () => {
  expect(await classifyNetwork('10.2.0.2', async () => null, table('tun0', '10.2.0.2'))).toEqual({ kind: 'vpn' });
});

/** A gateway that answers each question with the next datagrams of the list. */
async function createGateway(...answers: readonly (readonly string[])[]) {
  const gateway = createSocket('udp4').bind(0, '127.0.0.1');
  const questions: string[] = [];
  gateway.on('message', (question, { port }) => {
    // The count of earlier questions picks the answer, so the question is recorded only
    // afterwards. Past the end of the list the gateway stays silent.
    for (const answer of answers[questions.length] ?? []) gateway.send(Buffer.from(answer, 'hex'), port);
    questions.push(question.toString('hex'));
  });
  await once(gateway, 'listening');
  onTestFinished(() => void gateway.close());
  const clock = createFakeClock();
  return { questions, clock, ask: () => probeNatPmp('127.0.0.1', '127.0.0.1', clock, gateway.address().port) };
}

test.each([
  ['a public address', '0080000000000e10cb007109', '203.0.113.9'],
  ['one of another VPN', '0080000000000e100a080001', null],
  ['a refusal', '0080000200000e10cb007109', null],
])('a gateway that answers with %s', async (_name, answer, address) => {
  const { ask } = await createGateway(['0080', '0081000000000e10cb007109', answer]);
  expect(await ask()).toBe(address);
});

test('a gateway that stays silent is asked twice', async () => {
  const { ask, questions, clock } = await createGateway();
  const answer = ask();
  for (const times of [1, 2]) {
    // The question crosses a real socket while time is fake, so its arrival is awaited before the
    // clock moves on.
    await expect.poll(() => questions).toEqual(Array(times).fill('0000'));
    await clock.pass(1000);
  }
  expect(await answer).toBeNull();
});
