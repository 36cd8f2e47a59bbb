import { acceptAll, type ClientState, decodeMlsMessage, makePskIndex, processMessage, type RatchetTree } from 'ts-mls';
import { accumulatePskSecret } from 'ts-mls/pskIndex.js';
import { decodeRatchetTree } from 'ts-mls/ratchetTree.js';
import { expect, test, vi } from 'vitest';
import { fromHex, toBase64, toHex } from '../../crypto/bytes.ts';
import { joinByWelcome } from './mls.ts';
import application from './rfc9420-vectors/application.json' with { type: 'json' };
import commit from './rfc9420-vectors/commit.json' with { type: 'json' };
import handlingCommit from './rfc9420-vectors/passive-client-handling-commit.json' with { type: 'json' };
import passiveWelcome from './rfc9420-vectors/passive-client-welcome.json' with { type: 'json' };
import { suite } from './welcome-fixture.ts';

/**
 * Newcomers of other programs, from the test vectors of RFC 9420's working group: each joins, and follows the epochs after that. The groups
 * of this program are narrower. Its members are known by signed bindings, and can read the list of admins; no key is shared beforehand, and
 * the tree comes with the Welcome. What the vectors lack of that is lent to them here. All else has to fit.
 */

type Newcomer = {
  readonly key_package: string;
  readonly init_priv: string;
  readonly encryption_priv: string;
  readonly signature_priv: string;
  readonly welcome: string;
  readonly ratchet_tree: string | null;
  readonly initial_epoch_authenticator: string;
  readonly external_psks: readonly { readonly psk_id: string; readonly psk: string }[];
  readonly epochs: readonly {
    readonly proposals: readonly string[];
    readonly commit: string;
    readonly epoch_authenticator: string;
  }[];
};

const lent = vi.hoisted(() => ({
  tree: undefined as RatchetTree | undefined,
  /** The keys that were shared beforehand, by their names. */
  sharedKeys: {} as Record<string, Uint8Array>,
  sharedSecret: new Uint8Array(32) as Uint8Array,
}));

vi.mock('./leaf.ts', async (original) => ({ ...(await original<object>()), isSoundCredential: async () => true }));

vi.mock('./tree-rules.ts', async (original) => {
  const rules = await original<typeof import('./tree-rules.ts')>();
  const { ADMINS_EXTENSION } = await import('./roles.ts');
  const knowsAdmins = (node: RatchetTree[number]) => {
    if (node?.nodeType !== 'leaf') return node;
    const { capabilities } = node.leaf;
    const extensions = [...capabilities.extensions, ADMINS_EXTENSION];
    return { ...node, leaf: { ...node.leaf, capabilities: { ...capabilities, extensions } } };
  };
  return { ...rules, isSoundTree: (tree: RatchetTree) => rules.isSoundTree(tree.map(knowsAdmins)) };
});

vi.mock('ts-mls/groupInfo.js', async (original) => {
  const library = await original<typeof import('ts-mls/groupInfo.js')>();
  const { ratchetTreeFromExtension, verifyGroupInfoConfirmationTag } = library;
  return {
    ...library,
    ratchetTreeFromExtension: (...[info]: Parameters<typeof ratchetTreeFromExtension>) =>
      ratchetTreeFromExtension(info) ?? lent.tree,
    verifyGroupInfoConfirmationTag: (
      ...[info, joiner, , cipherSuite]: Parameters<typeof verifyGroupInfoConfirmationTag>
    ) => verifyGroupInfoConfirmationTag(info, joiner, lent.sharedSecret, cipherSuite),
  };
});

vi.mock('ts-mls/keySchedule.js', async (original) => {
  const library = await original<typeof import('ts-mls/keySchedule.js')>();
  const { deriveKeySchedule } = library;
  return {
    ...library,
    deriveKeySchedule: (...[joiner, , context, kdf]: Parameters<typeof deriveKeySchedule>) =>
      deriveKeySchedule(joiner, lent.sharedSecret, context, kdf),
  };
});

vi.mock('ts-mls/welcome.js', async (original) => {
  const library = await original<typeof import('ts-mls/welcome.js')>();
  const { decryptGroupInfo, decryptGroupSecrets } = library;
  return {
    ...library,
    async decryptGroupSecrets(...given: Parameters<typeof decryptGroupSecrets>) {
      const secrets = await decryptGroupSecrets(...given);
      if (!secrets) return secrets;
      const index = makePskIndex(undefined, lent.sharedKeys);
      [lent.sharedSecret] = await accumulatePskSecret(secrets.psks, index, suite, new Uint8Array(32));
      return { ...secrets, psks: [] };
    },
    decryptGroupInfo: (...[welcome, joiner, , cipherSuite]: Parameters<typeof decryptGroupInfo>) =>
      decryptGroupInfo(welcome, joiner, lent.sharedSecret, cipherSuite),
  };
});

function join(newcomer: Newcomer) {
  const [message] = decodeMlsMessage(fromHex(newcomer.key_package), 0) ?? [];
  if (message?.wireformat !== 'mls_key_package') throw new Error('This vector has no key package.');
  lent.tree = newcomer.ratchet_tree ? decodeRatchetTree(fromHex(newcomer.ratchet_tree), 0)?.[0] : undefined;
  lent.sharedKeys = Object.fromEntries(
    newcomer.external_psks.map(({ psk_id: id, psk }) => [toBase64(fromHex(id)), fromHex(psk)]),
  );
  return joinByWelcome(fromHex(newcomer.welcome), message.keyPackage, {
    initPrivateKey: fromHex(newcomer.init_priv),
    hpkePrivateKey: fromHex(newcomer.encryption_priv),
    signaturePrivateKey: fromHex(newcomer.signature_priv),
  });
}

async function take(state: ClientState, envelope: string): Promise<ClientState> {
  const [message] = decodeMlsMessage(fromHex(envelope), 0) ?? [];
  if (message?.wireformat !== 'mls_public_message' && message?.wireformat !== 'mls_private_message') {
    throw new Error('This vector has no such message.');
  }
  const { newState } = await processMessage(message, state, makePskIndex(state, lent.sharedKeys), acceptAll, suite);
  return newState;
}

const authenticatorOf = ({ keySchedule }: ClientState) => toHex(keySchedule.epochAuthenticator);

test.each(Object.entries({ application, commit, handlingCommit, passiveWelcome }))(
  'newcomers of other programs join, and follow all that comes after: %s',
  async (_, newcomers) => {
    for (const newcomer of newcomers as readonly Newcomer[]) {
      let { state } = await join(newcomer);
      expect(authenticatorOf(state)).toBe(newcomer.initial_epoch_authenticator);
      for (const { proposals, commit, epoch_authenticator: authenticator } of newcomer.epochs) {
        for (const envelope of [...proposals, commit]) state = await take(state, envelope);
        expect(authenticatorOf(state)).toBe(authenticator);
      }
    }
  },
);
