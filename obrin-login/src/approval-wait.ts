import { isHexKeyInAnyCase } from '../../lib/check.ts';
import { publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds, type Seconds } from '../../lib/flow/clock.ts';
import { AuthenticatingRelaySocket, type RelayIdentity } from '../../lib/nostr/auth-socket.ts';
import { signEvent } from '../../lib/nostr/event.ts';
import { type OpenSocket, RelayClient, type RelayFailure } from '../../lib/nostr/relay-client.ts';
import { readEvidenceOf } from '../../lib/nostr/relay-texts.ts';
import { APPROVAL_SECONDS, type ApprovalRequest, type RelayApproval, readApprovalAnswer } from './approval-answer.ts';
import { cleanText } from './clean-text.ts';

export type ApprovalFailureCode =
  | 'denied'
  | 'expired'
  | 'timeout'
  | 'aborted'
  | 'relay-refused'
  | 'relay-closed'
  | 'relay-error'
  /** These were wrong from the start. */
  | 'invalid-request-id'
  | 'invalid-session-privkey'
  | 'invalid-relay-url'
  | 'invalid-expected-origin'
  | 'invalid-issued-at';

export class ApprovalFailure extends Error {
  override readonly name = 'ApprovalFailure';
  readonly code: ApprovalFailureCode;
  /** The relay's own words, made fit to be shown. */
  readonly reason: string | undefined;

  constructor(code: ApprovalFailureCode, reason?: string) {
    super(code);
    this.code = code;
    this.reason = reason;
  }
}

/** Tells whether anybody sees the page. Hidden pages lose their connections. */
export type PageVisibility = Pick<Document, 'visibilityState' | 'addEventListener' | 'removeEventListener'>;

export type ApprovalNeeds = {
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  /** Outside a page nobody comes back, so a lost connection ends the wait. */
  readonly page: PageVisibility | null;
};

export type ApprovalWait = ApprovalRequest & {
  readonly relayUrl: string;
  /** When the request was made. Without it, nothing is known of its end. */
  readonly issuedAt?: Seconds | undefined;
  /** Otherwise the wait lasts as long as the request. */
  readonly timeoutMs?: number | undefined;
  /** Answers from before this second are not asked for. Otherwise those from before the request. */
  readonly since?: Seconds | undefined;
  readonly signal: AbortSignal;
};

const GIFT_WRAP = 1059;
/** The signer's clock may be behind. */
const CLOCK_SLACK_SECONDS = 60;
/** For a request whose end is not known. */
const USUAL_WAIT_MS = 120_000;
const SHORTEST_WAIT_MS = 5_000;
const LONGEST_WAIT_MS = 600_000;
const RECONNECT_MS = 1_000;
/** A request this close to its end has expired with the wait. */
const NEARLY_EXPIRED_MS = 1_000;
const LONGEST_REASON = 200;
/** Longer than a connection may take to open: a relay that stalls is dialled again. */
const AUTHENTICATION_MS = 30_000;

/** Waits on one relay until the signer application has answered the request. Fails with an `ApprovalFailure`. */
export async function waitForAuthResponse(wait: ApprovalWait, needs: ApprovalNeeds): Promise<RelayApproval> {
  checkWait(wait, nowSeconds(needs.clock));
  let end = () => {};
  try {
    return await new Promise<RelayApproval>((resolve, reject) => {
      end = listen(wait, needs, resolve, (code, reason) => reject(new ApprovalFailure(code, reason)));
    });
  } finally {
    end();
  }
}

/** Gives the way to end it. */
function listen(
  wait: ApprovalWait,
  { openSocket, clock, page }: ApprovalNeeds,
  approved: (approval: RelayApproval) => void,
  fail: (code: ApprovalFailureCode, reason?: string) => void,
): () => void {
  const { relayUrl, issuedAt, signal } = wait;
  const pubkey = publicKeyOf(wait.sessionKey);
  const since = wait.since ?? (issuedAt ?? nowSeconds(clock)) - CLOCK_SLACK_SECONDS;
  const filter = { kinds: [GIFT_WRAP], '#p': [pubkey], since };
  const identity: RelayIdentity = { pubkey, signEvent: async (event) => signEvent(event, wait.sessionKey) };
  const expiresMs = issuedAt === undefined ? Number.POSITIVE_INFINITY : (issuedAt + APPROVAL_SECONDS) * 1000;
  const allowedMs = wait.timeoutMs ?? (issuedAt === undefined ? USUAL_WAIT_MS : expiresMs - clock.nowMs());
  const deadline = clock.nowMs() + Math.min(LONGEST_WAIT_MS, Math.max(SHORTEST_WAIT_MS, allowedMs));

  let client: RelayClient | null = null;
  let stopAsking = () => {};
  let stopRetry = () => {};
  let sawStale = false;
  /** The relay wants to know who asks. */
  let isAsked = false;
  let isOver = false;

  const openAuthenticated: OpenSocket = (url) =>
    new AuthenticatingRelaySocket(url, {
      openSocket,
      clock,
      deadlineMs: AUTHENTICATION_MS,
      identityFor: () => identity,
      isCurrent: () => !isOver,
      onFailure: (_url, text) => fail('relay-refused', text),
    });

  function connect(): void {
    stopRetry();
    const dialled = new RelayClient({
      url: relayUrl,
      openSocket: isAsked ? openAuthenticated : openSocket,
      clock,
      onOpen: () => ask(dialled),
      onEnd: (failure) => client === dialled && lost(failure),
    });
    client = dialled;
  }

  function ask(connection: RelayClient): void {
    stopAsking();
    stopAsking = connection.request([filter], {
      onEvent(event) {
        const answer = readApprovalAnswer(event, wait, nowSeconds(clock));
        if (answer === 'stale') sawStale = true;
        else if (answer === 'denied') fail('denied');
        else if (answer) approved(answer);
      },
      onStoredEnd() {},
      onClosed(reason) {
        // without a reason the connection ended, of which `lost` hears
        if (reason === undefined) return;
        if (isAsked || readEvidenceOf(reason) !== 'authentication-required') {
          fail('relay-refused', cleanText(reason, LONGEST_REASON) || undefined);
          return;
        }
        isAsked = true;
        client = null;
        connection.close();
        connect();
      },
    });
  }

  function lost({ kind }: RelayFailure): void {
    client = null;
    if (!page) fail(kind === 'closed' ? 'relay-closed' : 'relay-error');
    else if (page.visibilityState === 'visible') stopRetry = clock.later(connect, RECONNECT_MS);
  }

  /** The person comes back from their signer: its answer may lie on the relay, and the connection be dead without a word. */
  function seen(): void {
    if (page?.visibilityState !== 'visible') return;
    if (clock.nowMs() >= deadline) timeIsUp();
    else if (!client) connect();
    else if (client.open) ask(client);
  }

  function timeIsUp(): void {
    fail(sawStale || expiresMs - clock.nowMs() < NEARLY_EXPIRED_MS ? 'expired' : 'timeout');
  }

  const abort = () => fail('aborted');
  const stopTimer = clock.later(timeIsUp, deadline - clock.nowMs());
  signal.addEventListener('abort', abort);
  page?.addEventListener('visibilitychange', seen);
  if (signal.aborted) abort();
  else connect();

  return () => {
    isOver = true;
    stopTimer();
    stopRetry();
    signal.removeEventListener('abort', abort);
    page?.removeEventListener('visibilitychange', seen);
    const last = client;
    client = null;
    last?.close();
  };
}

function checkWait({ requestId, sessionKey, relayUrl, origin, issuedAt }: ApprovalWait, now: number): void {
  if (!isHexKeyInAnyCase(requestId)) throw new ApprovalFailure('invalid-request-id');
  if (sessionKey?.length !== 32) throw new ApprovalFailure('invalid-session-privkey');
  if (!isApprovalRelay(relayUrl)) throw new ApprovalFailure('invalid-relay-url');
  if (!origin) throw new ApprovalFailure('invalid-expected-origin');
  if (issuedAt !== undefined && issuedAt > now + APPROVAL_SECONDS) throw new ApprovalFailure('invalid-issued-at');
}

function isApprovalRelay(text: string): boolean {
  const url = URL.canParse(text) ? new URL(text) : null;
  return url?.protocol === 'wss:' || (url?.protocol === 'ws:' && /^(localhost|127\.0\.0\.1)$/.test(url.hostname));
}
