import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import type { Clock } from '../../flow/clock.ts';
import type { Forwarder } from '../../room/wire/call-descriptor.ts';
import type { RoomSession } from '../room-session.ts';

export type ForwardersNeeds = {
  readonly session: Pick<RoomSession, 'descriptors' | 'onChange' | 'participants'>;
  readonly clock: Clock;
  readonly forwarders: readonly Forwarder[];
};

const LONGEST_LABEL = 64;
/** Several members may enter at once. */
const SETTLE_MS = 200;

/** Throws the sentence that says what is wrong with an entry. */
export function checkForwarder(value: unknown): Forwarder {
  if (!isRecord(value)) throw new Error('a forwarder is an object: {"url","pubkey","label"}');
  const { url, pubkey, label } = value;
  if (typeof url !== 'string' || !url) throw new Error('a forwarder needs a url: the relay to signal to it over');
  if (!URL.canParse(url)) throw new Error(`forwarder url is not a URL: ${url}`);
  const { protocol } = new URL(url);
  if (protocol !== 'ws:' && protocol !== 'wss:') throw new Error(`forwarder url must be ws: or wss:, not ${protocol}`);
  if (pubkey !== undefined && !isHexKeyInAnyCase(pubkey)) {
    throw new Error('forwarder pubkey must be 64 hex characters');
  }
  if (label !== undefined && (typeof label !== 'string' || label.length > LONGEST_LABEL)) {
    throw new Error(`forwarder label must be text, at most ${LONGEST_LABEL} characters`);
  }
  return { url, pubkey: pubkey?.toLowerCase(), label: label || undefined };
}

/** Offers forwarders for the room's calls. New members get the offer again, because relays do not store it. */
export function offerForwarders({ session, clock, forwarders }: ForwardersNeeds): { offer(): void; close(): void } {
  let here = devicesIn(session);
  let stopWaiting: (() => void) | null = null;

  function offer(): void {
    stopWaiting?.();
    stopWaiting = null;
    session.descriptors.offer({ forwarders }).catch((error) => {
      console.warn('room agent: the forwarders could not be offered:', error);
    });
  }

  const stopListening = session.onChange(() => {
    const before = here;
    here = devicesIn(session);
    // a member who returns no longer has the list
    if ([...here].some((device) => !before.has(device))) stopWaiting ??= clock.later(offer, SETTLE_MS);
  });

  offer();
  return {
    offer,
    close() {
      stopListening();
      stopWaiting?.();
    },
  };
}

const devicesIn = (session: Pick<RoomSession, 'participants'>): ReadonlySet<string> =>
  new Set(session.participants().flatMap(({ devices }) => devices));
