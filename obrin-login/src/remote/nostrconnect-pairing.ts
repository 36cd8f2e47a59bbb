/*
 * Listens on the relays of a `nostrconnect:` link until an event, opened with the client's key,
 * gives back the link's secret, and returns that event's author as the signer. Progress goes to
 * `onStatus` through `tell`, and the relay connections are closed however the wait ends.
 */
import { conversationKey, openNip44Object } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { runGuarded } from '../../../lib/flow/listeners.ts';
import { inTime } from '../../../lib/flow/until-aborted.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { NIP46_KIND } from './nip46-messages.ts';
import type { NostrConnectStatus, RemoteSignerOptions } from './remote-types.ts';
import { parseNostrConnectLink, type SignerPointer } from './signer-links.ts';
import { SignerRelays } from './signer-relays.ts';

const PAIRING_MS = 300_000;
const TIMED_OUT = 'nostrconnect-timeout';
const ABORTED = 'nostrconnect-aborted';
/** The signer's clock may be behind ours. */
const CLOCK_TOLERANCE_SECONDS = 60;

/** Waits for the signer that read our link. Anybody may answer, but only that one knows the link's secret. */
export async function pairByLink(link: string, options: RemoteSignerOptions): Promise<SignerPointer> {
  const { clientSecretKey, relays, signal } = options;
  // Zero counts as not given, and means five minutes too.
  const timeoutMs = options.timeoutMs || PAIRING_MS;
  const clientPubkey = publicKeyOf(clientSecretKey);
  const { secret, relays: urls } = parseNostrConnectLink(link, clientPubkey);
  const tell = (step: NostrConnectStatus) => {
    const status: NostrConnectStatus = { ...step, clientPubkey, relays: [...urls], timestamp: relays.clock.nowMs() };
    runGuarded(() => options.onStatus?.(status), 'obrin-login');
  };
  tell({ type: 'uri-created', uri: link, timeoutMs });

  let found = (_signer: string) => {};
  const answer = new Promise<string>((resolve) => {
    found = resolve;
  });
  const receive = ({ pubkey, content }: NostrEvent) => {
    tell({ type: 'signer-seen', signerPubkey: pubkey });
    // The sender is not known beforehand, so the key is derived for each event. Content that does
    // not open gives no result and is passed over, and the wait goes on.
    if (openNip44Object(content, conversationKey(clientSecretKey, pubkey))?.result !== secret) return;
    tell({ type: 'response-received', phase: 'pairing', signerPubkey: pubkey });
    // Only the first match counts, since a promise settles once.
    found(pubkey);
  };
  const since = nowSeconds(relays.clock) - CLOCK_TOLERANCE_SECONDS;
  // There is no `authors` here, unlike in `Nip46Client`: the signer's key is what is being looked
  // for.
  const filter = { kinds: [NIP46_KIND], '#p': [clientPubkey], since };
  const listening = new SignerRelays({ ...relays, urls, filter, onEvent: receive, onStatus: tell });
  try {
    const pubkey = await inTime(relays.clock, timeoutMs, TIMED_OUT, () => answer, signal);
    return { pubkey, relays: urls, secret };
  } catch (failure) {
    // Once the signal is aborted, whatever failed is reported as the abort and kept as its cause.
    const error = signal?.aborted ? new Error(ABORTED, { cause: failure }) : (failure as Error);
    const { message } = error;
    if (message === TIMED_OUT) tell({ type: 'timeout', phase: 'pairing', timeoutMs, message, error });
    else tell({ type: 'error', phase: message === ABORTED ? 'abort' : 'pairing', message, error });
    throw error;
  } finally {
    listening.close();
  }
}
