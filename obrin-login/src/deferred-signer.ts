import { isSameBytes, wipe } from '../../lib/crypto/bytes.ts';
import { untilAborted } from '../../lib/flow/until-aborted.ts';
import type { SignerEffectBoundary } from './effect-boundary.ts';
import { isCurrent } from './remote/nip46-guarded-publish.ts';
import type { Nip46RequestGuard, RemoteSignerOperations } from './remote/remote-types.ts';
import { withRelays } from './remote/signer-links.ts';
import type { PeerEncryption, RemoteConnection, Signer } from './signer.ts';

/** Whose signer is awaited, and by which link and key. The key stays the caller's: it is copied. */
export type AwaitedSigner = RemoteConnection & {
  readonly pubkey: string;
  /** Gives null when the signer does not come. Whatever comes after an abort is closed by whoever made it. */
  connect(connection: RemoteConnection, signal: AbortSignal): Promise<Signer | null>;
};

/** Until the remote signer has arrived, it only says who the person is. */
export type GuardedSigner = Signer & {
  readonly connection: RemoteConnection;
  /** Settles when it is known whether the signer comes. Never fails. */
  readonly upgrade: Promise<boolean>;
};

const CANNOT_SIGN =
  'signer-auth-only: the redirect bunker handoff did not connect, so this session cannot sign. ' +
  'Reconnect the signer or paste a bunker URI to upgrade.';
const OTHER_SIGNER = 'deferred-bunker-binding-mismatch';
const CLOSED = 'deferred-bunker-closed';
const NOT_CURRENT = 'nip46-request-no-longer-current';

/** The same link whatever the relays: a signer may have moved since. */
const withoutRelays = (link: string) => withRelays(link.trim(), []);

/** Begins to connect a remote signer, and works through it once it is there. It never signs by any other one. */
export function createGuardedSigner({ pubkey, bunkerUri, clientSecretKey, connect }: AwaitedSigner): GuardedSigner {
  const awaited: RemoteConnection = { bunkerUri, clientSecretKey: clientSecretKey.slice() };
  const closing = new AbortController();
  /** Null as long as the signer is away, and for good once it was another one. */
  let live: Signer | null = null;
  let refused: Promise<void> | null = null;

  const isAwaited = (signer: Signer): boolean =>
    signer.pubkey === pubkey &&
    signer.providerEffectBoundary === 1 &&
    signer.connection !== undefined &&
    withoutRelays(signer.connection.bunkerUri) === withoutRelays(bunkerUri) &&
    isSameBytes(signer.connection.clientSecretKey, awaited.clientSecretKey);

  async function arrive(): Promise<boolean> {
    const signer = await connect(awaited, closing.signal).catch(() => null);
    if (closing.signal.aborted) await signer?.close().catch(() => {});
    else if (signer && !isAwaited(signer)) refuse(signer);
    else live = signer;
    return live !== null;
  }

  function refuse(signer: Signer): void {
    live = null;
    refused ??= signer.close().catch(() => {});
  }

  /** Throws unless this is still the signer that was awaited. */
  function check(signer: Signer): void {
    if (closing.signal.aborted) throw new Error(CLOSED);
    if (!refused && !isAwaited(signer)) refuse(signer);
    if (refused) throw new Error(OTHER_SIGNER);
  }

  async function arrived(): Promise<Signer> {
    await upgrade;
    if (live) check(live);
    if (closing.signal.aborted) throw new Error(CLOSED);
    await refused;
    if (refused) throw new Error(OTHER_SIGNER);
    if (!live) throw new Error(CANNOT_SIGN);
    return live;
  }

  /** The caller may take its time before it lets the signer be asked. */
  const checkedBoundary = (signer: Signer, boundary: SignerEffectBoundary): SignerEffectBoundary => ({
    start: (run) =>
      boundary.start(async () => {
        check(signer);
        return run();
      }),
  });

  async function use<T>(
    boundary: SignerEffectBoundary | undefined,
    ask: (signer: Signer, boundary?: SignerEffectBoundary) => Promise<T>,
  ): Promise<T> {
    const signer = await arrived();
    try {
      return await ask(signer, boundary && checkedBoundary(signer, boundary));
    } finally {
      await refused;
    }
  }

  async function useGuarded<T>(
    guard: Nip46RequestGuard,
    ask: (operations: RemoteSignerOperations, guard: Nip46RequestGuard) => Promise<T>,
  ): Promise<T> {
    const { openSocket } = guard;
    if (!isCurrent(guard)) throw new Error(NOT_CURRENT);
    return use(guard, async (signer, boundary) => {
      const current = () => live === signer && isAwaited(signer) && guard.openSocket === openSocket && isCurrent(guard);
      if (!current()) throw new Error(NOT_CURRENT);
      if (!signer.nip46 || !boundary) throw new Error('nip46-guarded-request-unavailable');
      return ask(signer.nip46, { start: boundary.start, current, openSocket });
    });
  }

  const useRemote = async <T>(ask: (operations: RemoteSignerOperations) => Promise<T>): Promise<T> => {
    const { nip46 } = await arrived();
    if (!nip46) throw new Error('nip46-guarded-request-unavailable');
    return ask(nip46);
  };

  const encryptionBy = (name: 'nip04' | 'nip44'): PeerEncryption => {
    const by =
      (operation: keyof PeerEncryption): PeerEncryption['encrypt'] =>
      (peer, text, boundary) =>
        use(boundary, async (signer, checked) => {
          const encryption = signer[name];
          if (!encryption) throw new Error('This signer does not encrypt.');
          return encryption[operation](peer, text, checked);
        });
    return { encrypt: by('encrypt'), decrypt: by('decrypt') };
  };

  const upgrade = arrive();
  return {
    pubkey,
    method: 'bunker',
    providerEffectBoundary: 1,
    upgrade,
    get capabilities() {
      return { canSignEvents: live !== null, hasNip44: live !== null };
    },
    signEvent(event, signal, boundary) {
      const template = { ...event, tags: event.tags.map((tag) => [...tag]) };
      return untilAborted(
        () => use(boundary, (signer, checked) => signer.signEvent(template, signal, checked)),
        signal,
      );
    },
    nip04: encryptionBy('nip04'),
    nip44: encryptionBy('nip44'),
    nip46: {
      ping: () => useRemote((remote) => remote.ping()),
      switchRelays: () => useRemote((remote) => remote.switchRelays()),
      // nobody waits at sign-out for a signer that has not come yet
      logout: async () => live?.nip46?.logout(),
      provisionRendezvous: (...request) => useRemote((remote) => remote.provisionRendezvous(...request)),
      signEventGuarded: (event, guard) =>
        useGuarded(guard, (remote, checked) => remote.signEventGuarded(event, checked)),
      encryptNip44Guarded: (peer, text, guard) =>
        useGuarded(guard, (remote, checked) => remote.encryptNip44Guarded(peer, text, checked)),
      decryptNip44Guarded: (peer, payload, guard) =>
        useGuarded(guard, (remote, checked) => remote.decryptNip44Guarded(peer, payload, checked)),
    },
    get connection() {
      return live?.connection ?? awaited;
    },
    async close() {
      const last = live;
      live = null;
      closing.abort(new Error(CLOSED));
      await upgrade;
      await (refused ?? last?.close().catch(() => {}));
      wipe(awaited.clientSecretKey);
    },
  };
}
