/*
 * Tests the one-line status and the rows that describe a device. Each status case changes a few
 * facts of `WELL`, where nothing is wrong, so that it shows what makes the difference. The rows
 * are compared as joined text.
 */
import { expect, test } from 'vitest';
import { type DeviceFacts, deviceRows, deviceStatus, type Server } from './device-report.ts';

/**
 * Without an argument the answer is undefined, which means that it is still awaited.
 */
const relay = (answers?: boolean): Server => ({ kind: 'relay', address: 'wss://relay.example:8443/', answers });

const WELL: DeviceFacts = {
  desktop: { platform: 'linux', answers: true },
  storage: { keeps: true, lastStart: null },
  servers: [relay(true), relay(true)],
  online: true,
  checkedAt: 1,
};

test.each<[string, Partial<DeviceFacts>, string, string]>([
  ['all is well', {}, 'done', 'Everything is in order.'],
  ['a browser has no desktop program', { desktop: null }, 'done', 'Everything is in order.'],
  ['answers are awaited', { checkedAt: null, servers: [relay(true), relay()] }, 'progress', 'Checking this device…'],
  ['one server is missing', { servers: [relay(true), relay(false)] }, 'problem', '1 of 2 servers can be reached.'],
  ['no network', { servers: [relay(false)], online: false }, 'problem', 'This computer is offline.'],
  ['local servers need no network', { online: false }, 'done', 'Everything is in order.'],
  ['no list of servers', { servers: null }, 'problem', 'The list of servers cannot be read.'],
  [
    'a known problem does not wait for the other answers',
    { storage: { keeps: false, lastStart: null }, checkedAt: null },
    'problem',
    'Quendle cannot keep anything on this device.',
  ],
])('%s', (_, facts, kind, text) => {
  // The spread replaces whole facts: `servers: [relay(false)]` leaves one server that fails, not
  // two servers.
  expect(deviceStatus({ ...WELL, ...facts })).toEqual({ kind, text });
});

test('each row says what was checked and how it stands', () => {
  const local: Server = { kind: 'files', address: 'https://127.0.0.1:4870', answers: true };
  const servers = [relay(), relay(false), local];
  const facts: DeviceFacts = { ...WELL, storage: { keeps: true, lastStart: 7 }, servers };
  // The time format is handed in, so the expected text depends on no locale or time zone.
  const rows = deviceRows(facts, (time) => `at ${time}`);
  expect(rows.map(({ subject, detail, answer }) => `${subject} | ${detail} | ${answer}`)).toEqual([
    'Desktop program | Linux | Answers',
    'Storage | Last start at 7 | Works',
    'Relay | relay.example:8443 | Checking…',
    'Relay | relay.example:8443 | Not reached',
    'File server | This computer, port 4870 | Reached',
  ]);
});
