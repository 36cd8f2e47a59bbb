import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { scriptedSockets } from '../../testing/scripted-socket.ts';
import { guardSends, reportBusyRelays } from './socket-wrappers.ts';

test('no frame leaves when the guard refuses it or fails', () => {
  const { opened, openSocket } = scriptedSockets();
  const socket = guardSends(openSocket, (frame) => {
    if (frame === '[3]') throw new Error('gone');
    return frame === '[1]';
  })('wss://a.example');
  for (const frame of ['[1]', '[2]', '[3]']) socket.send(frame);
  expect(opened[0]?.sent).toEqual([[1]]);
});

test('tells a relay that is too busy for a new connection from one that forbids it', async () => {
  const server = createServer();
  server.on('upgrade', ({ url }, stream) => {
    stream.on('error', () => {}); // the refused client hangs up
    stream.end(`HTTP/1.1 ${url?.slice(1)} No\r\n\r\n`);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const busy: string[] = [];
  const openSocket = reportBusyRelays(
    (url) => new WebSocket(url),
    (url) => busy.push(url),
  );
  const base = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const refused = ['429', '403', '503'].map((status) => {
    const socket = openSocket(`${base}/${status}`);
    socket.onerror = () => {};
    return new Promise((resolve) => {
      socket.onclose = resolve;
    });
  });
  await Promise.all(refused);
  expect(busy.sort()).toEqual([`${base}/429`, `${base}/503`]);
});
