import { type Clock, nowSeconds } from '../../lib/flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from '../../lib/nostr/event.ts';
import type { RelaySocket } from '../../lib/nostr/relay-client.ts';
import type { SignerEffectBoundary } from './effect-boundary.ts';
import type { SignerSession } from './login-types.ts';
import type { Nip46RequestGuard, RemoteSignerOperations } from './remote/remote-types.ts';
import type { RemoteConnection, Signer } from './signer.ts';

/** What a script that is no part of the page asks to be signed. */
type CallerEvent = Pick<UnsignedEvent, 'kind' | 'content'> & Partial<UnsignedEvent>;

/** Such scripts name the class of the sockets that carry a request. */
export type CallerGuard = SignerEffectBoundary & {
  current(): boolean;
  readonly websocketImplementation: new (url: string) => RelaySocket;
};

type CallerOperations = Omit<
  RemoteSignerOperations,
  'signEventGuarded' | 'encryptNip44Guarded' | 'decryptNip44Guarded'
> & {
  signEventGuarded(event: CallerEvent, guard: CallerGuard): Promise<NostrEvent>;
  encryptNip44Guarded(peer: string, text: string, guard: CallerGuard): Promise<string>;
  decryptNip44Guarded(peer: string, payload: string, guard: CallerGuard): Promise<string>;
};

/** A signer as such scripts know it: the boundary comes right after the event, and there is no signal. */
export type CallerSigner = Omit<Signer, 'signEvent' | 'nip46'> & {
  signEvent(event: CallerEvent, boundary?: SignerEffectBoundary): Promise<NostrEvent>;
  /** The login proof of the session to which the signer belongs. */
  readonly authEvent?: NostrEvent;
  /** These four only of a remote signer. */
  readonly nip46?: CallerOperations;
  /** By which it was found first. */
  readonly bunkerUri?: string;
  /** By which it is found now: it may have moved to other relays. */
  readonly reconnectBunkerUri?: string;
  readonly clientSecretKey?: Uint8Array;
};

export type CallerSession = Omit<SignerSession, 'signer'> & { readonly signer: CallerSigner };

/** All else is read from the signer itself, which may change while it is used. */
export function forCaller(signer: Signer, clock: Clock, authEvent?: NostrEvent): CallerSigner {
  const whole = ({ kind, content, created_at = nowSeconds(clock), tags = [] }: CallerEvent): UnsignedEvent => ({
    kind,
    content,
    created_at,
    tags,
  });
  const signEvent: CallerSigner['signEvent'] = async (event, boundary) =>
    signer.signEvent(whole(event), undefined, boundary);
  const given: CallerSigner = Object.create(signer, {
    signEvent: { value: signEvent, enumerable: true },
    ...(authEvent && { authEvent: { value: authEvent, enumerable: true } }),
    ...(signer.nip46 && { nip46: { value: operationsOf(signer.nip46, whole), enumerable: true } }),
    ...(signer.connection && connectionOf(signer)),
  });
  return Object.isFrozen(signer) ? Object.freeze(given) : given;
}

function connectionOf(signer: Signer): PropertyDescriptorMap {
  const read = (part: (connection: RemoteConnection) => unknown): PropertyDescriptor => ({
    get: () => signer.connection && part(signer.connection),
    enumerable: true,
  });
  return {
    bunkerUri: read(({ bunkerUri, firstUri = bunkerUri }) => firstUri),
    reconnectBunkerUri: read(({ bunkerUri }) => bunkerUri),
    clientSecretKey: read(({ clientSecretKey }) => clientSecretKey),
  };
}

const operationsOf = (
  nip46: RemoteSignerOperations,
  whole: (event: CallerEvent) => UnsignedEvent,
): CallerOperations => ({
  ...nip46,
  signEventGuarded: async (event, guard) => nip46.signEventGuarded(whole(event), guardOf(guard)),
  encryptNip44Guarded: async (peer, text, guard) => nip46.encryptNip44Guarded(peer, text, guardOf(guard)),
  decryptNip44Guarded: async (peer, payload, guard) => nip46.decryptNip44Guarded(peer, payload, guardOf(guard)),
});

/** The request leaves by the class that was named for it, and by no other that takes its place meanwhile. */
function guardOf(guard: CallerGuard): Nip46RequestGuard {
  const Carrier = guard.websocketImplementation;
  const send = Carrier?.prototype?.send;
  return {
    start: guard.start?.bind(guard),
    current: () => guard.websocketImplementation === Carrier && guard.current(),
    openSocket(url) {
      if (typeof send !== 'function') throw new Error('nip46-request-websocket-unavailable');
      const socket = new Carrier(url);
      socket.send = (frame) => send.call(socket, frame);
      return socket;
    },
  };
}

export const sessionForCaller = (session: SignerSession, clock: Clock): CallerSession => ({
  ...session,
  signer: forCaller(session.signer, clock, session.authEvent),
});

/** One that a caller hands in. Whoever replaces its `signEvent` replaces this one's. */
export function fromCaller(signer: CallerSigner): Signer {
  const forms = new WeakMap<CallerSigner['signEvent'], Signer['signEvent']>();
  const formOf = (signEvent: CallerSigner['signEvent']): Signer['signEvent'] => {
    const form = forms.get(signEvent) ?? ((event, _signal, boundary) => signEvent.call(signer, event, boundary));
    forms.set(signEvent, form);
    return form;
  };
  const get = () => (typeof signer.signEvent === 'function' ? formOf(signer.signEvent) : undefined);
  return Object.create(signer, { signEvent: { get } });
}
