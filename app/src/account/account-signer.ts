import type { NostrEvent, UnsignedEvent } from '../../../lib/nostr/event.ts';
import type { OpenSocket } from '../../../lib/nostr/relay-client.ts';
import { guardSends } from '../../../lib/nostr/socket-wrappers.ts';
import type { SignerEffectBoundary } from '../../../obrin-login/src/effect-boundary.ts';
import type { Nip46RequestGuard } from '../../../obrin-login/src/remote/remote-types.ts';
import type { Account } from './account-context.ts';

/** Whether the caller still wants the result. */
type IsWanted = () => boolean;

/**
 * The signer of one account, held for one piece of work. It never signs for another account: once the account, its signer or
 * anything of that signer has changed, every call fails, also one that is under way.
 */
export type CapturedAccountSigner = {
  readonly pubkey: string;
  signEvent(event: UnsignedEvent, isWanted: IsWanted): Promise<NostrEvent>;
  /** Both fail for a capture that did not ask for them. */
  encrypt(peer: string, text: string, isWanted: IsWanted): Promise<string>;
  decrypt(peer: string, payload: string, isWanted: IsWanted): Promise<string>;
  /** The older encryption. Only extensions open it. */
  decryptNip04(peer: string, payload: string, isWanted: IsWanted): Promise<string>;
};

export type CaptureNeeds = {
  /** The signed-in account of the moment. */
  readonly current: () => Account | null;
  readonly nowMs: () => number;
  readonly encrypts?: boolean;
  readonly allowPastedKey?: boolean;
  /** Lets remote signers serve too: their requests leave over these sockets, as long as they are wanted. */
  readonly openSocket?: OpenSocket;
};

const GONE = 'Public message signer is no longer available.';

/** Null when this account's signer cannot serve. */
export function captureAccountSigner(account: Account, needs: CaptureNeeds): CapturedAccountSigner | null {
  const { current, nowMs, encrypts = false, openSocket } = needs;
  const { signer, pubkey, method } = account;
  const isRemote = method === 'bunker';
  const isLocal = method === 'nip07' || (method === 'nsec' && needs.allowPastedKey === true);
  const { signEvent, nip44, nip46 } = signer;
  if (isRemote ? !openSocket || !nip46 : !isLocal) return null;
  if (encrypts && !isRemote && !nip44) return null;

  /** Extensions replace their own parts, too. */
  const partsOf = () => [
    account.signer,
    account.signer.pubkey,
    account.signer.method,
    signer.signEvent,
    signer.nip44,
    signer.nip44?.encrypt,
    signer.nip44?.decrypt,
    signer.nip04,
    signer.nip04?.decrypt,
    signer.nip46,
    signer.nip46?.signEventGuarded,
    signer.nip46?.encryptNip44Guarded,
    signer.nip46?.decryptNip44Guarded,
  ];
  const parts = partsOf();

  function isUnchanged(isWanted: IsWanted): boolean {
    const isCurrent = () => isWanted() && current() === account;
    const { expiresAt } = account;
    const isOver = expiresAt !== undefined && !(Number.isSafeInteger(expiresAt) && expiresAt > nowMs());
    return (
      isCurrent() &&
      partsOf().every((part, index) => part === parts[index]) &&
      signer.pubkey === pubkey &&
      signer.method === method &&
      signer.providerEffectBoundary === 1 &&
      signer.capabilities.canSignEvents &&
      !isOver &&
      // reading the signer may have run code of an extension
      isCurrent()
    );
  }
  if (!isUnchanged(() => true)) return null;

  const guarded = <T>(isWanted: IsWanted, mostStarts: number, use: (guard: CallGuard) => Promise<T>) =>
    useSignerOnce(() => isUnchanged(isWanted), mostStarts, use);
  const remoteGuard = ({ start, current }: CallGuard): Nip46RequestGuard => {
    if (!openSocket) throw new Error(GONE);
    return { start, current, openSocket: guardSends(openSocket, current) };
  };

  return {
    pubkey,
    signEvent: (event, isWanted) =>
      isRemote && nip46
        ? guarded(isWanted, 1, (guard) => nip46.signEventGuarded(event, remoteGuard(guard)))
        : // an extension that was asleep is asked twice
          guarded(isWanted, 2, (guard) => signEvent.call(signer, event, undefined, guard)),
    encrypt: nip44Use('encrypt'),
    decrypt: nip44Use('decrypt'),
    async decryptNip04(peer, payload, isWanted) {
      const { nip04 } = signer;
      if (method !== 'nip07' || !nip04) throw new Error(GONE);
      return guarded(isWanted, 1, (guard) => nip04.decrypt(peer, payload, guard));
    },
  };

  function nip44Use(operation: 'encrypt' | 'decrypt'): CapturedAccountSigner['encrypt'] {
    return async (peer, text, isWanted) => {
      if (!encrypts) throw new Error(GONE);
      if (isRemote && nip46) {
        return guarded(isWanted, 1, (guard) => nip46[`${operation}Nip44Guarded`](peer, text, remoteGuard(guard)));
      }
      if (!nip44) throw new Error(GONE);
      return guarded(isWanted, 1, (guard) => nip44[operation](peer, text, guard));
    };
  }
}

type CallGuard = SignerEffectBoundary & { current(): boolean };

/** One use of the key. What the signer gives must be what its holder answered while nothing had changed. */
async function useSignerOnce<T>(
  isUnchanged: () => boolean,
  mostStarts: number,
  use: (guard: CallGuard) => Promise<T>,
): Promise<T> {
  const started: Promise<unknown>[] = [];
  let isRunning = false;
  let isFinished = false;
  let answer: { readonly value: unknown } | null = null;
  const check = () => {
    if (!isUnchanged()) throw new Error(GONE);
  };

  const guard: CallGuard = {
    current: () => !isFinished && isUnchanged(),
    async start(run) {
      if (isFinished || isRunning || started.length === mostStarts) {
        throw new Error('Public message provider start is unavailable.');
      }
      isRunning = true;
      try {
        check();
        const asked = run();
        started.push(asked);
        const value = await asked;
        check();
        answer = { value };
        return value;
      } finally {
        isRunning = false;
      }
    },
  };

  try {
    check();
    const result = await use(guard);
    check();
    if (!answer || !Object.is((answer as { readonly value: unknown }).value, result)) {
      throw new Error('Signer did not preserve its provider-start contract.');
    }
    return result;
  } finally {
    isFinished = true;
    await Promise.allSettled(started);
  }
}
