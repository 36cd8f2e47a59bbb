import type { ArchivePort } from '../chat/archive-port.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { credentialExpiry } from '../room/credentials/device-credential.ts';
import type { EpochExchange } from './epoch-exchange.ts';
import type { KnownEpochs } from './kept-epochs.ts';
import type { SessionContext } from './session-context.ts';

type Take = Parameters<EpochExchange['askForNewer']>[1];

/**
 * Relays that show no newer key may have lost it, and a removed member could then read messages under the old one. So a device
 * asks the members as well: when it enters, and once an hour after that.
 */
export type NewerKeys = {
  /** Call this whenever the device believes that it has the room's present key. It asks when that is due. */
  look(take: Take): void;
};

export type NewerKeysNeeds = {
  readonly participant: string;
  readonly known: Pick<KnownEpochs, 'state' | 'ledger' | 'membership'>;
  readonly credential: () => NostrEvent;
  readonly spans: ArchivePort['spans'];
  readonly ask: EpochExchange['askForNewer'];
};

const HOUR_MS = 60 * 60 * 1000;
const DAY_SECONDS = 24 * 60 * 60;
const LAST_ASKED = 'newer-keys';

export function createNewerKeys(
  { clock, signal }: Pick<SessionContext, 'clock' | 'signal'>,
  { participant, known, credential, spans, ask }: NewerKeysNeeds,
): NewerKeys {
  const { state, ledger, membership } = known;
  let askedAt = Number.NEGATIVE_INFINITY;

  /** Devices with older versions ask their people to admit a person who is on no list, each time that this person asks. */
  function isKnownToAll(): boolean {
    const newest = ledger.read().findLast(({ notice }) => notice.members);
    return membership.removed.size === 0 || newest?.notice.members?.includes(participant) === true;
  }

  function hasAskedToday(): boolean {
    const ago = nowSeconds(clock) - (spans?.get(LAST_ASKED)?.askedAt ?? Number.NEGATIVE_INFINITY);
    return ago >= 0 && ago < DAY_SECONDS;
  }

  /** Without a valid credential there would be no answer. */
  const mayAsk = () => credentialExpiry(credential()) > nowSeconds(clock) && (isKnownToAll() || !hasAskedToday());

  /** An answer may have only the first of the epochs that this device lacks: in a large room, one of them fills a message. */
  async function askForAll(take: Take): Promise<void> {
    const { epoch } = state.current;
    const question = new AbortController();
    await ask(AbortSignal.any([signal, question.signal]), (grant) => {
      take(grant);
      if (state.current.epoch > epoch) question.abort();
    });
    if (question.signal.aborted) await askForAll(take);
  }

  return {
    look(take) {
      if (clock.steadyMs() - askedAt < HOUR_MS || !mayAsk()) return;
      askedAt = clock.steadyMs();
      spans?.set(LAST_ASKED, { from: 0, until: 0, askedAt: nowSeconds(clock), isOver: false });
      askForAll(take).catch((error) => console.warn('The members could not be asked for a newer key:', error));
    },
  };
}
