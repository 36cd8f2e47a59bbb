/*
 * Runs the age check in a real document, with this test playing both the signer's page and the
 * service that knows verifiers. The helper starts a check, learns the request id from the name of
 * the broadcast channel it opens, and posts a credential back on that channel. The cases then
 * compare the resolved result and look for a dialog left behind. The credential is fixed and
 * already signed, so changing a field makes it invalid.
 */
import { expect, test } from 'vitest';
import { systemClock } from '../../../lib/flow/clock.ts';
import { verifyAgeCredential } from './credential.ts';
import { type VerifyAgeOptions, verifyAge } from './verify-age.tsx';

const CREDENTIAL = {
  id: '8d107bb68e876f33c3b86d832aafd699392fc5df53f8b389a520e795fd211b94',
  pubkey: '989c0b76cb563971fdc9bef31ec06c3560f3249d6ee9e5d83c57625596e05f6f',
  created_at: 1767225600,
  kind: 30470,
  tags: [
    ['d', 'age'],
    ['tier', '2'],
    ['age-range', '18+'],
    ['entity-type', 'person'],
  ],
  content: '',
  sig: '9d3f5f48729b557d6c4686f0016dc7d410f70c607256e4073d94be4546a60ce6400db6dfa7580a5c0678fc31fe320b2321b3f1a68cbbe31e5027729dfbe0448d',
};

test('a credential counts as it was signed, and in no other way', () => {
  expect(verifyAgeCredential(CREDENTIAL)).toBe(true);
  const { tags, sig } = CREDENTIAL;
  // The new tier keeps a valid shape but no longer matches the signed id, while the altered
  // signature is still hex and so gets as far as the signature check.
  const others = [
    { tags: tags.map(([name, value]) => [name, value === '2' ? '3' : value]) },
    { tags: tags.filter(([name]) => name !== 'tier') },
    { sig: sig.replace('9', '8') },
    { content: undefined },
  ];
  for (const other of others) expect(verifyAgeCredential({ ...CREDENTIAL, ...other })).toBe(false);
});

/** The signer's page answers with the credential, and the service with that status. */
async function verify(
  required: string,
  status: object | null,
  options: VerifyAgeOptions = {},
  credential = CREDENTIAL,
) {
  const channels: string[] = [];
  const Channel = BroadcastChannel;
  // Recording the name is the only way to learn the random request id. The global can be put back
  // right after the call because verifyAge opens its channel before it first waits.
  globalThis.BroadcastChannel = class extends Channel {
    constructor(name: string) {
      super(name);
      channels.push(name);
    }
  };
  const verifying = verifyAge(required, options, {
    document,
    clock: systemClock,
    load: async () => new Response(JSON.stringify(status), { status: status ? 200 : 404 }),
    defaults: { relayUrl: 'wss://relay.example', verifierCheckUrl: 'https://verifiers.example' },
  });
  globalThis.BroadcastChannel = Channel;
  const [name = ''] = channels;
  // A range that is refused outright opens no channel, so there is nobody to answer.
  if (name) {
    const requestId = name.replace('obrin-verify-', '');
    const page = new Channel(name);
    // This answer to another request must be ignored and leave the check waiting for the next one.
    page.postMessage({ type: 'obrin-verify-response', requestId: 'another', credential });
    page.postMessage({ type: 'obrin-verify-response', requestId, credential });
    await verifying;
    page.close();
  }
  return verifying;
}

// The credential says 18+, so asking for 13-17 fails although the verifier is confirmed. A null
// status becomes a 404, which counts as no answer, not as a refusal.
test.each([
  ['18+', { confirmed: true, method: 'A' }, {}, { verified: true, verifierMethod: 'A', tier: 2 }],
  ['18+', { confirmed: false }, {}, { verified: false, error: 'verifier-not-confirmed' }],
  ['18+', null, {}, { error: 'verifier-check-unavailable', verifierConfirmed: null }],
  ['18+', null, { acceptUnconfirmed: true }, { verified: true }],
  ['13-17', { confirmed: true }, {}, { error: 'age-range-not-met' }],
  ['18', { confirmed: true }, {}, { error: 'invalid-age-range', credentialId: null }],
])('for %s, with %j and %j', async (required, status, options, expected) => {
  expect(await verify(required, status, options)).toMatchObject(expected);
  expect(document.querySelector('dialog')).toBeNull();
});

test('a page that knows no signer application refuses the age check at once', async () => {
  const defaults = { relayUrl: '', verifierCheckUrl: undefined };
  const result = verifyAge('18+', {}, { document, clock: systemClock, load: fetch, defaults });
  // Looked up before awaiting, so this shows that no dialog was opened, not merely that one was
  // closed again.
  expect(document.querySelector('dialog')).toBeNull();
  expect(await result).toMatchObject({ verified: false, error: 'verifier-check-unavailable' });
});

test('a person who cancels has shown nothing', async () => {
  const verifying = verifyAge(
    '18+',
    {},
    {
      document,
      clock: systemClock,
      load: fetch,
      defaults: { relayUrl: '', verifierCheckUrl: '' },
    },
  );
  // The button is looked up without waiting, so the dialog must be rendered by the time verifyAge
  // returns.
  document.querySelector<HTMLElement>('#obrin-cancel')?.click();
  expect(await verifying).toMatchObject({ verified: false, error: 'cancelled', credentialId: null });
});
