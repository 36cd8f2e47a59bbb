/*
 * Reads the details of a call with nobody else on it, so that only the lines about the room's
 * messages differ: first for a room on relays, then for one with a home node.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../../../testing/fake-clock.ts';
import { type DetailsNeeds, readCallDetails } from './read-details.ts';

const OWN = 'a'.repeat(64);

test('the person reads whether relays carry the room, or its home node', async () => {
  const needs: DetailsNeeds = {
    clock: createFakeClock(),
    callId: 'c',
    device: OWN,
    participants: [],
    stateOf: () => null,
    helperOf: () => null,
    connectionTo: () => null,
    relays: [{ url: 'wss://node.example:8443/', state: 'connected' }],
    node: null,
    labelOf: String,
  };
  const relays = ['node.example:8443 · connected'];
  expect(await readCallDetails(needs)).toEqual({ people: [], carrier: 'Room relay connections:', relays });
  // The port stays in the text, and the relay lines are listed with a home node, too.
  const atHome = await readCallDetails({ ...needs, node: 'https://node.example:8443' });
  expect(atHome).toEqual({ people: [], carrier: 'Quendle room node · node.example:8443', relays });
});
