import type { Clock } from '../../flow/clock.ts';
import { changedTransport } from '../../nostr/changed-transport.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ROOM_EVENT_KINDS } from '../../room/kinds.ts';
import type { ProtocolGuard } from '../../room/timers/protocol-timers.ts';
import type { PersonHere, SessionPerson } from '../session-options.ts';
import { assertBoundedPlainData } from './bounded-plain-data.ts';
import { hostedTimers, plainTimers, type SessionTimers } from './session-timers.ts';

/** The program in which a session runs may suspend it for a time, and is asked before each of its steps. */
export type SessionHost = {
  /** Runs the step at once. Throws the host's error when it may not run now. */
  step<T>(name: string, make: () => T): T;
  /** Copies a value that a caller passes in. */
  copy<T>(given: T): T;
  readonly timers: SessionTimers;
  /** A transport in which each sent or received event is a step. */
  transport(transport: Transport): Transport;
  /** A person in whose signer each signature is a step. */
  person(person: SessionPerson): SessionPerson;
};

const { ROSTER, DESCRIPTOR, CALL_BELL, ROOM_REKEY, ...OTHERS } = ROOM_EVENT_KINDS;

const OUTGOING: ReadonlyMap<number, string> = new Map([
  [ROSTER, 'roster-publication'],
  [DESCRIPTOR, 'descriptor-publication'],
  [CALL_BELL, 'call-bell-preparation'],
  [OTHERS.EPOCH_REQUEST, 'epoch-request-start'],
  [OTHERS.MEMBER_EPOCH_REQUEST, 'epoch-request-start'],
]);

const INCOMING: ReadonlyMap<number, string> = new Map([
  [ROSTER, 'roster-ingress'],
  [DESCRIPTOR, 'descriptor-ingress'],
  [ROOM_REKEY, 'rekey-ingress'],
  [OTHERS.EPOCH_GRANT, 'epoch-grant-ingress'],
  [OTHERS.MEMBER_EPOCH_GRANT, 'epoch-grant-ingress'],
]);

const NO_HOST: Omit<SessionHost, 'timers'> = {
  step: (_name, make) => make(),
  copy: (given) => given,
  transport: (transport) => transport,
  person: (person) => person,
};

export function createSessionHost(guard: ProtocolGuard | undefined, clock: Clock): SessionHost {
  if (!guard) return { ...NO_HOST, timers: plainTimers(clock) };
  const { task, onSuspend } = guard;

  function step<T>(name: string, make: () => T): T {
    guard?.check?.(name);
    return guard?.run ? guard.run(name, make) : make();
  }

  async function retained<T>(work: Promise<T>): Promise<T> {
    guard?.retain?.(work);
    return work;
  }

  function mayComeIn({ kind }: NostrEvent): boolean {
    const name = INCOMING.get(kind);
    try {
      if (name) guard?.check?.(name);
      return true;
    } catch {
      return false; // relays are asked again for events that the room needs
    }
  }

  return {
    step,
    copy: assertBoundedPlainData,
    timers: task && onSuspend ? hostedTimers({ ...guard, task, onSuspend }, clock) : plainTimers(clock),
    transport: (transport) =>
      changedTransport(transport, {
        async publish(event) {
          return retained(step(OUTGOING.get(event.kind) ?? 'publication', () => transport.publish(event)));
        },
        subscribe(filters, onEvent, ...more) {
          const take: typeof onEvent = (event, ...origin) => {
            if (mayComeIn(event)) onEvent(event, ...origin);
          };
          return transport.subscribe(filters, take, ...more);
        },
      }),
    person: (person) => (person.identity ? { ...person, ...stepsOf(person) } : person),
  };

  function stepsOf({
    identity,
    resume,
    retainCredential,
  }: PersonHere): Pick<PersonHere, 'identity' | 'retainCredential'> {
    let hasPass = resume !== undefined;
    return {
      identity: {
        pubkey: identity.pubkey,
        async signEvent(event, signal) {
          const signed = await step(hasPass ? 'credential-renewal' : 'credential-mint', () =>
            identity.signEvent(event, signal),
          );
          hasPass = true;
          return signed;
        },
      },
      retainCredential:
        retainCredential &&
        (async (credential, sealSk) =>
          retained(step('credential-retention', () => retainCredential(credential, sealSk)))),
    };
  }
}
