/*
 * Checks which warning a person gets when the program runs for this computer alone while the room
 * is elsewhere. Each row gives the expected beginning or null, the situation, the default relays,
 * the room and perhaps a chosen file server.
 */
import { expect, test } from 'vitest';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { deviceInMemory } from '../records/records-fixture.ts';
import { cutOffText } from './cut-off.ts';
import { chooseFileServer } from './storage-plan.ts';

const HERE = ['wss://127.0.0.1:4869/'];
const PUBLIC = ['wss://nos.lol/'];
/**
 * `cutOffText` only asks whether there is a node, so an empty object will do.
 */
const onNode = { relays: ['wss://198.51.100.7/'], node: {} as NodeRoomDescriptor };

test.each<[string | null, string, readonly string[], Parameters<typeof cutOffText>[1], server?: string]>([
  ['Your files and calls reach nobody here', 'is among friends elsewhere', HERE, { relays: PUBLIC }],
  ['Your calls reach nobody here', 'has a file server elsewhere', HERE, { relays: PUBLIC }, 'https://198.51.100.8'],
  ['Your files reach nobody here', 'is in a room on a node, which carries its calls', HERE, onNode],
  [null, 'is in a room on this computer', HERE, { relays: HERE }],
  [null, 'reaches others', PUBLIC, { relays: PUBLIC }],
  [null, 'has not read the link yet', HERE, null],
])('"%s" for a person who %s', (says, _, defaultRelays, room, server) => {
  const store = deviceInMemory();
  if (server) chooseFileServer(store, server);
  const text = cutOffText({ defaultRelays, fileServers: ['https://127.0.0.1:4870'], store }, room);
  // A null expectation passes through `&&` unchanged, so `toBe` then demands null and not an empty
  // text.
  expect(text).toBe(says && `${says} until you start Quendle with “npm start -- --online”.`);
});
