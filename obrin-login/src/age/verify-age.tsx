/*
 * Opens a dialog with an encoded request, waits on a broadcast channel named after that request,
 * and turns the first fitting answer into a result. The answer passes through a shape check, a
 * lookup of its verifier and then a judgement of signature, expiry, range and verifier status.
 * Cancelling, running out of time and being judged all end by closing the sheet, and closing it is
 * what resolves the promise. Failures are reported in the result's error field instead of being
 * thrown.
 */
import { isHexKeyInAnyCase, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { clamp } from '../../../lib/clamp.ts';
import { randomBytes, toBase64, toHex, utf8 } from '../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { type AgeRange, ageRangeSatisfies, isAgeRange, verifyAgeCredential } from './credential.ts';

export type VerifyAgeOptions = {
  /** Handed to the signer application. */
  readonly relayUrl?: string;
  /** `auto` follows the system. */
  readonly theme?: 'dark' | 'light' | 'auto';
  /** In milliseconds. */
  readonly timeout?: number;
  /** Of the service that knows verifiers. Null asks nobody. */
  readonly verifierCheckUrl?: string | null;
  /** Takes credentials of any verifier. */
  readonly acceptUnconfirmed?: boolean;
};

type AgeError =
  | 'invalid-age-range'
  | 'cancelled'
  | 'timeout'
  | 'invalid-credential'
  | 'credential-expired'
  | 'age-range-not-met'
  | 'verifier-not-confirmed'
  | 'verifier-check-unavailable';

/** What was shown. See `AgeCredential` for what it does not prove. */
type AgeResult = {
  /**
   * The only field that says the check passed. The others are filled from the credential even when
   * it was refused.
   */
  readonly verified: boolean;
  readonly ageRange: string | null;
  readonly tier: number | null;
  readonly entityType: string | null;
  /**
   * Unknown because it is copied as it came, also from a credential that failed verification. The
   * same goes for the two fields after it.
   */
  readonly credentialId: unknown;
  readonly verifierPubkey: unknown;
  readonly issuedAt: unknown;
  /**
   * Null means that no usable status was obtained, false that the service answered without
   * confirming.
   */
  readonly verifierConfirmed: boolean | null;
  readonly verifierMethod: string | null;
  /**
   * In seconds, like the clock value it is compared with.
   */
  readonly expiresAt: number | null;
  readonly error?: AgeError;
};

type VerifyAgeNeeds = {
  readonly document: Document;
  readonly clock: Clock;
  readonly load: typeof fetch;
  /** What counts where the caller names nothing else. */
  readonly defaults: { readonly relayUrl: string; readonly verifierCheckUrl: string | undefined };
};

const SHORTEST_WAIT_MS = 5000;
const WAIT_MS = 120_000;
const LONGEST_WAIT_MS = 600_000;
const STATUS_MS = 5000;
const SHOWN_CHARACTERS = 40;
const METHODS: readonly unknown[] = ['A', 'B', 'C', 'D'];
const PHRASES: Readonly<Record<AgeRange, string>> = {
  '0-3': 'up to 3 years old',
  '4-7': '4 to 7 years old',
  '8-12': '8 to 12 years old',
  '13-17': '13 to 17 years old',
  '18+': '18 or older',
};

const NOTHING: Omit<AgeResult, 'error'> = {
  verified: false,
  ageRange: null,
  tier: null,
  entityType: null,
  credentialId: null,
  verifierPubkey: null,
  issuedAt: null,
  verifierConfirmed: null,
  verifierMethod: null,
  expiresAt: null,
};

/**
 * Only the tags have been checked to be an array; what is in them and in the other fields must
 * still be tested before use.
 */
type Credential = Readonly<Record<string, unknown>> & { readonly tags: readonly unknown[] };

/**
 * Asks the person to show with their signer application how old they are. Always resolves. What they show may be somebody else's:
 * nothing may ever be allowed or refused on the strength of it.
 */
export async function verifyAge(
  required: string,
  options: VerifyAgeOptions,
  { document, clock, load, defaults }: VerifyAgeNeeds,
): Promise<AgeResult> {
  if (!isAgeRange(required)) return { ...NOTHING, error: 'invalid-age-range' };
  // Defaults replace only undefined, so a caller's null for the check address survives and means
  // that nobody is asked.
  const { relayUrl = defaults.relayUrl, verifierCheckUrl = defaults.verifierCheckUrl, theme = 'auto' } = options;
  // without the signer application there is nothing to scan the code with
  if (verifierCheckUrl === undefined) return { ...NOTHING, error: 'verifier-check-unavailable' };
  // Ties the answer to this request: the id names the channel and must also be repeated in the
  // message.
  const requestId = toHex(randomBytes(16));
  const request = {
    type: 'obrin-verify-request',
    requestId,
    requiredAgeRange: required,
    relayUrl,
    timestamp: nowSeconds(clock),
  };
  const encoded = toBase64(utf8(JSON.stringify(request)));

  return new Promise((resolve) => {
    const channel = new BroadcastChannel(`obrin-verify-${requestId}`);
    // What is reported if the sheet closes without going through `end`, as with the cancel button.
    let result: AgeResult = { ...NOTHING, error: 'cancelled' };
    const sheet = openSheet(document, {
      id: 'obrin-verify-dialog',
      label: 'obrin-verify-heading',
      closedBy: 'closerequest',
      view: ({ close }) => <AgeQuestion required={required} encoded={encoded} cancel={close} />,
    });
    if (theme !== 'auto') sheet.dialog.style.colorScheme = theme === 'dark' ? 'dark' : 'light';
    // The result has to be set before closing, because the close handler reads it.
    const end = (error: AgeResult) => {
      result = error;
      sheet.close();
    };
    // A timeout of 1000 becomes 5000, and one left out becomes 120000.
    const wait = clamp(options.timeout ?? WAIT_MS, SHORTEST_WAIT_MS, LONGEST_WAIT_MS);
    sheet.onClose(clock.later(() => end({ ...NOTHING, error: 'timeout' }), wait));
    sheet.onClose(() => channel.close());
    // Reads the variable at closing time; passing its value here would always report a
    // cancellation.
    sheet.onClose(() => resolve(result));
    channel.onmessage = async ({ data }) => {
      const credential = readResponse(data, requestId);
      if (!credential) return;
      // Stops a second answer from starting another judgement while the status is being fetched.
      // The timer keeps running meanwhile, and if it fires first its timeout stands, since a
      // promise settles only once.
      channel.onmessage = null;
      const status = await verifierStatus(credential.pubkey, verifierCheckUrl, load);
      end(judge(credential, required, status, options.acceptUnconfirmed === true, nowSeconds(clock)));
    };
  });
}

type AgeQuestionProps = { readonly required: AgeRange; readonly encoded: string; cancel(): void };

const AgeQuestion = ({ required, encoded, cancel }: AgeQuestionProps) => (
  <SheetPage
    id="obrin-verify-heading"
    title="Verify your age with Obrin"
    buttons={
      <button id="obrin-cancel" type="button" onClick={cancel}>
        Cancel
      </button>
    }
  >
    <p>Scan this QR code with your Obrin app to prove you are {PHRASES[required]}. No personal data is shared.</p>
    <div id="obrin-qr">
      <p style={{ width: '200px', height: '200px', overflowWrap: 'anywhere' }}>
        obrin:verify:{encoded.slice(0, SHOWN_CHARACTERS)}...
      </p>
    </div>
    <p role="status">Waiting for verification...</p>
  </SheetPage>
);

function readResponse(data: unknown, requestId: string): Credential | null {
  if (!isRecord(data) || data.type !== 'obrin-verify-response' || data.requestId !== requestId) return null;
  const { credential } = data;
  // Checks just enough for the tags to be searched; the signature is left to `judge`. A null here
  // leaves the dialog waiting.
  return isRecord(credential) && Array.isArray(credential.tags) ? (credential as Credential) : null;
}

type VerifierStatus = { readonly confirmed: boolean; readonly method: string | null };

function judge(
  credential: Credential,
  required: AgeRange,
  status: VerifierStatus | null,
  acceptUnconfirmed: boolean,
  now: number,
): AgeResult {
  // Takes the second item of the first tag with that name, so ['age-range', '18+'] gives '18+'. A
  // missing tag or a value that is not text gives null.
  const [ageRange, tier, entityType, expires] = ['age-range', 'tier', 'entity-type', 'expires'].map((name) => {
    const tag = credential.tags.find((each) => Array.isArray(each) && each[0] === name);
    return Array.isArray(tag) && typeof tag[1] === 'string' ? tag[1] : null;
  }) as [string | null, string | null, string | null, string | null];
  const expiresAt = wholeNumberOf(expires);
  // Without an expiry the credential does not run out. One that cannot be read as a number counts
  // as over, and so does one equal to the current second.
  const isOver = expires !== null && (expiresAt === null || expiresAt <= now);
  // Order matters, as only the first problem that applies is reported: a credential with a bad
  // signature that has also expired is 'invalid-credential'. Accepting unconfirmed verifiers
  // switches off the last two and nothing else.
  const problems: readonly (readonly [boolean, AgeError])[] = [
    [!verifyAgeCredential(credential), 'invalid-credential'],
    [isOver, 'credential-expired'],
    [!ageRangeSatisfies(ageRange, required), 'age-range-not-met'],
    [!acceptUnconfirmed && status?.confirmed === false, 'verifier-not-confirmed'],
    [!acceptUnconfirmed && status === null, 'verifier-check-unavailable'],
  ];
  const [, error] = problems.find(([applies]) => applies) ?? [];
  return {
    verified: error === undefined,
    ageRange,
    tier: wholeNumberOf(tier),
    entityType,
    credentialId: credential.id ?? null,
    verifierPubkey: credential.pubkey ?? null,
    issuedAt: credential.created_at ?? null,
    verifierConfirmed: status?.confirmed ?? null,
    verifierMethod: status?.method ?? null,
    expiresAt,
    ...(error && { error }),
  };
}

function wholeNumberOf(text: string | null): number | null {
  // Text that does not begin with a number parses to NaN, which ends up as null.
  const number = Number.parseInt(text ?? '', 10);
  return isWholeNumber(number) ? number : null;
}

/** Null when nobody could say. */
export async function verifierStatus(
  pubkey: unknown,
  base: string | null,
  load: typeof fetch,
): Promise<VerifierStatus | null> {
  // The key becomes part of the address, so it must be hex before anything is requested. A base of
  // null or one without https also ends here, with no request made.
  if (base === null || !/^https:/i.test(base) || !isHexKeyInAnyCase(pubkey)) return null;
  try {
    // The time limit covers reading the body too, and running out of it lands in the catch below.
    const answer = await load(`${base}/status/${pubkey}`, { signal: AbortSignal.timeout(STATUS_MS) });
    const status: unknown = answer.ok ? await answer.json() : null;
    if (!isRecord(status)) return null;
    const method = METHODS.includes(status.method) ? String(status.method) : null;
    // Only a literal true confirms. An object without the field counts as a no, which `judge`
    // tells apart from null.
    return { confirmed: status.confirmed === true, method };
  } catch {
    return null;
  }
}
