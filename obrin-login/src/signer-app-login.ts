import { fromHex, toHex, wipe } from '../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../lib/flow/clock.ts';
import { APPROVAL_SECONDS } from './approval-answer.ts';
import { approvalRelays, waitForAuthResponseOnRelays } from './approval-race.ts';
import { ApprovalFailure, type PageVisibility, waitForAuthResponse } from './approval-wait.ts';
import { readChallenge, requireValidAuthEvent } from './login-proof.ts';
import type { ApprovalScreen, SignerSession } from './login-types.ts';
import {
  clearPendingRelayAuth,
  type PendingRelayAuth,
  readPendingRelayAuth,
  storePendingRelayAuth,
} from './pending-logins.ts';
import { signerAppUrl } from './signer-app-url.ts';
import { type UpgradeNeeds, upgradeRelayLogin } from './upgrade-relay-login.ts';

export type SignerAppNeeds = UpgradeNeeds & {
  readonly appName: string;
  /** Of this page. */
  readonly origin: string;
  /** Where the signer application sends people back to. */
  readonly callback: string;
  /** The origin of the signer web application. */
  readonly signerApp: string;
  /** The first one is the main one. */
  readonly relayUrls: readonly string[];
  readonly clock: Clock;
  readonly page: PageVisibility | null;
  /** For callers who check the proof themselves. Otherwise it is a fresh one. */
  readonly challenge?: string | undefined;
  /** For the approval. Otherwise it may take as long as the request counts. */
  readonly timeoutMs?: number | undefined;
};

/** Shows a request for the signer web application, and waits until the person has approved it there. */
export async function loginWithSignerApp(screen: ApprovalScreen, needs: SignerAppNeeds): Promise<SignerSession> {
  const { storage, origin, clock } = needs;
  const { signal } = screen;
  const request = await pendingRequest(needs);
  // A request that the person has left must not come up again, unlike one that ended with a reload of the page.
  const forget = () => clearPendingRelayAuth(storage);
  if (signal.aborted) await forget();
  signal.throwIfAborted();
  signal.addEventListener('abort', forget, { once: true });

  const sessionKey = fromHex(request.sessionSkHex);
  try {
    screen.showRequest({
      link: requestLink(request, sessionKey, needs),
      expiresAt: request.issuedAt + APPROVAL_SECONDS,
    });
    const wait = { requestId: request.challenge, sessionKey, origin, issuedAt: request.issuedAt };
    const approval = await waitForAuthResponseOnRelays(relaysOf(request), signal, (relayUrl, signal) =>
      waitForAuthResponse(
        { ...wait, relayUrl, signal, timeoutMs: needs.timeoutMs },
        { openSocket: needs.relays.openSocket, clock, page: needs.page },
      ),
    );
    requireValidAuthEvent(approval.authEvent, {
      challenge: request.challenge,
      origin,
      pubkey: approval.pubkey,
      nowMs: clock.nowMs(),
    });
    await forget();
    screen.connecting();
    return await upgradeRelayLogin(approval, needs, signal);
  } catch (error) {
    if (error instanceof ApprovalFailure && ENDS_REQUEST.has(error.code)) await forget();
    throw error;
  } finally {
    wipe(sessionKey);
  }
}

/** After the other failures the same request can still be approved. */
const ENDS_REQUEST: ReadonlySet<string> = new Set(['expired', 'denied', 'aborted']);

/** The one that was under way before the page was loaded again, or a new one. */
async function pendingRequest(needs: SignerAppNeeds): Promise<PendingRelayAuth> {
  const { storage, appName, origin, clock } = needs;
  const challenge = readChallenge(needs.challenge);
  const pending = await readPendingRelayAuth(storage, clock);
  const isWanted = needs.challenge === undefined || pending?.challenge === challenge;
  if (pending?.origin === origin && isWanted) return pending;

  const relayUrls = approvalRelays(needs.relayUrls);
  const sessionKey = newSecretKey();
  const request = {
    challenge,
    origin,
    appName,
    relayUrl: relayUrls[0] ?? '',
    relayUrls,
    sessionSkHex: toHex(sessionKey),
    issuedAt: nowSeconds(clock),
  };
  wipe(sessionKey);
  await storePendingRelayAuth(storage, request);
  return request;
}

const relaysOf = ({ relayUrl, relayUrls }: PendingRelayAuth) => relayUrls ?? [relayUrl];

const requestLink = (request: PendingRelayAuth, sessionKey: Uint8Array, needs: SignerAppNeeds): string =>
  signerAppUrl({ ...needs, challenge: request.challenge, issuedAt: request.issuedAt }, [
    ...relaysOf(request).map((relay) => ['relay', relay] as const),
    ['sessionPubkey', publicKeyOf(sessionKey)],
  ]);
