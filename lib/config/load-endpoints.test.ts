import { expect, test } from 'vitest';
import { BUILT_IN_ENDPOINTS } from './endpoints.ts';
import { loadEndpoints } from './load-endpoints.ts';

const LOCAL = { relays: ['wss://127.0.0.1:4869/'], fileServers: ['https://127.0.0.1:4870'] };
const OTHERS = {
  meetingCodes: 'https://a.example/',
  agentGuide: 'https://a.example/agents',
  assist: true,
  callLog: true,
};

test.each([
  ['the file names the servers', async () => Response.json(LOCAL), LOCAL],
  [
    'also those for calls',
    async () => Response.json({ ...LOCAL, stunServers: ['stun:127.0.0.1:4869'] }),
    { ...LOCAL, stunServers: ['stun:127.0.0.1:4869'] },
  ],
  [
    'and those for private messages',
    async () => Response.json({ ...LOCAL, inboxRelays: LOCAL.relays, searchRelay: LOCAL.relays[0] }),
    { ...LOCAL, inboxRelays: LOCAL.relays, searchRelay: LOCAL.relays[0] },
  ],
  ['and what else a build has', async () => Response.json({ ...LOCAL, ...OTHERS }), { ...LOCAL, ...OTHERS }],
  ['without a file the built-in ones hold', async () => new Response('Not found', { status: 404 }), BUILT_IN_ENDPOINTS],
  // never the built-in ones: a run meant for local servers would reach out to public ones
  [
    'an address that is no relay refuses the file',
    async () => Response.json({ ...LOCAL, relays: ['https://a.example'] }),
    null,
  ],
  [
    'so does one that is no STUN server',
    async () => Response.json({ ...LOCAL, stunServers: ['turn:a.example'] }),
    null,
  ],
  ['a damaged file names none', async () => new Response('{"relays": ['), null],
  ['a file that cannot be loaded names none', () => Promise.reject(new TypeError('Failed to fetch')), null],
])('%s', async (_, load, expected) => {
  expect(await loadEndpoints('/j/endpoints.json', load)).toEqual(expected);
});
