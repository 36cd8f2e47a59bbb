import { type Clock, nowSeconds } from '../../lib/flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from '../../lib/nostr/event.ts';
import type { SignerEffectBoundary } from './effect-boundary.ts';
import type { SignerSession } from './login-types.ts';
import type { Signer } from './signer.ts';

/** What a script that is no part of the page asks to be signed. */
type CallerEvent = Pick<UnsignedEvent, 'kind' | 'content'> & Partial<UnsignedEvent>;

/** A signer as such scripts know it: the boundary comes right after the event, and there is no signal. */
export type CallerSigner = Omit<Signer, 'signEvent'> & {
  signEvent(event: CallerEvent, boundary?: SignerEffectBoundary): Promise<NostrEvent>;
};

export type CallerSession = Omit<SignerSession, 'signer'> & { readonly signer: CallerSigner };

/** All else is read from the signer itself, which may change while it is used. */
export function forCaller(signer: Signer, clock: Clock): CallerSigner {
  const signEvent: CallerSigner['signEvent'] = async (event, boundary) => {
    const { kind, content, created_at = nowSeconds(clock), tags = [] } = event;
    return signer.signEvent({ kind, content, created_at, tags }, undefined, boundary);
  };
  const given: CallerSigner = Object.create(signer, { signEvent: { value: signEvent, enumerable: true } });
  return Object.isFrozen(signer) ? Object.freeze(given) : given;
}

export const sessionForCaller = (session: SignerSession, clock: Clock): CallerSession => ({
  ...session,
  signer: forCaller(session.signer, clock),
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
