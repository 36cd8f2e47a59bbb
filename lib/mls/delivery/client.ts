import { isHexKey, isWholeNumber } from '../../check.ts';
import { toBase64, toHex, utf8 } from '../../crypto/bytes.ts';
import { verifyWitnessCard } from '../../device-link/card.ts';
import type { EngineRoute } from '../../device-link/engine.ts';
import { isRouteId } from '../../device-link/ports.ts';
import type { GroupEngine } from '../engine/types.ts';
import {
  decodePackageRegistration,
  LONGEST_REGISTRATION_SECONDS,
  packageCiphertext,
} from '../formats/package-registration.ts';
import type { BoxResult, DeliveryClient } from '../rooms/types.ts';
import type { VaultContext } from '../vault/record-access.ts';
import {
  ackReader,
  capabilitiesReader,
  depositReader,
  isAttempt,
  isCursor,
  isSameRecord,
  LONGEST_ENVELOPE,
  pageReader,
  readRegistered,
  readWithdrawn,
  type SignedRegistration,
  signedRegistrationReader,
  slotDepositReader,
  slotStatusReader,
} from './replies.ts';
import { type BoxRequestNeeds, createBoxRequests } from './requests.ts';

export type DeliveryNeeds = Omit<BoxRequestNeeds, 'routeId' | 'timeoutMs'> & {
  readonly engine: Pick<GroupEngine, 'parseCapabilities'>;
  readonly route: Omit<EngineRoute, 'pairedRouteSecret'>;
  readonly timeoutMs?: number;
};

type Package = { readonly packageId: string; readonly welcomeMailbox: string; readonly expiresAt: number };
type Registered = BoxResult<{ readonly fresh: boolean }>;

/** Times are whole seconds. */
export interface MlsDeliveryClient extends DeliveryClient {
  /** Whether it was made for just these. */
  usesBinding(routeId: string, box: string, context: VaultContext): boolean;
  registerPackage(request: Package, now: number): Promise<Registered>;
  /** Ends only when nothing of the request is under way any more. */
  registerPackageSettled(request: Package, now: number): Promise<Registered>;
  /** Registers a guest's package by the guest's own request. The home server signs that it has done so. */
  registerInvitationPackageSettled(request: Uint8Array, now: number): Promise<BoxResult<SignedRegistration>>;
  withdrawPackage(packageId: string): Promise<BoxResult<void>>;
}

const TIMEOUT_MS = 20_000;
const LONGEST_TIMEOUT_MS = 60_000;
const MOST_MAILBOXES = 16;
const MOST_ACKNOWLEDGED = 64;
/** A page of records, or an envelope. */
const LONGEST_CONTENT = 2_097_152;

/** Brings what groups send to their home server, and gets what waits there. Bad arguments fail before anything is sent. */
export function createMlsDeliveryClient(needs: DeliveryNeeds): MlsDeliveryClient {
  const { engine, route, box, transport, vault, context, consent, current, clock, observer } = needs;
  const { timeoutMs = TIMEOUT_MS } = needs;
  const { routeId } = route;
  const isTimeout = isWholeNumber(timeoutMs) && timeoutMs >= 1 && timeoutMs <= LONGEST_TIMEOUT_MS;
  if (!isHexKey(box) || !isRouteId(routeId) || !isTimeout) throw new Error('Invalid MLS box route.');
  if (nodeOf(route) !== box) throw new Error('MLS box and paired Tovrel identity differ.');
  const { ask, isCurrent, invalidate, settled } = createBoxRequests({
    transport,
    routeId,
    box,
    vault,
    context,
    consent,
    current,
    clock,
    timeoutMs,
    observer,
  });

  function register({ packageId, welcomeMailbox, expiresAt }: Package, now: number, untilSettled: boolean) {
    const isTime = [now, expiresAt].every((time) => isWholeNumber(time) && time >= 0);
    if (!isTime || expiresAt <= now || expiresAt > now + LONGEST_REGISTRATION_SECONDS) {
      throw new Error('Invalid MLS package expiry.');
    }
    const path = packagePath(packageId);
    const body = packageBody({ packageId, welcomeMailbox: identifier(welcomeMailbox), expiresAt });
    return ask({ method: 'PUT', path, body: json(body), read: readRegistered, untilSettled });
  }

  return {
    box,
    isCurrent,
    invalidate,
    settled,

    usesBinding: (otherRoute, otherBox, { principal, persona, owner, revision }) =>
      otherRoute === routeId &&
      otherBox === box &&
      principal === context.principal &&
      persona === context.persona &&
      owner === context.owner &&
      revision === context.revision,

    capabilities: (current) =>
      ask({
        method: 'GET',
        path: '/qmls/v1/capabilities',
        read: capabilitiesReader((body) => engine.parseCapabilities(body)),
        current,
      }),

    async deposit(mailbox, envelope, current) {
      const path = `/qmls/v1/mailboxes/${identifier(mailbox)}/records`;
      const body = copyOfEnvelope(envelope);
      return ask({ method: 'PUT', path, body, read: depositReader(body), current });
    },

    async depositSlot(slot, attempt, envelope, current) {
      const path = slotPath(slot, attempt);
      const body = copyOfEnvelope(envelope);
      return ask({ method: 'PUT', path, body, read: slotDepositReader({ box, slot, attempt }, body), current });
    },

    async slotStatus(slot, attempt, current) {
      const path = `${slotPath(slot, attempt)}/status`;
      const read = slotStatusReader({ box, slot, attempt });
      return ask({ method: 'POST', path, body: json({ v: 1 }), mostBytes: LONGEST_CONTENT, read, current });
    },

    async fetch(mailboxes, after, current) {
      if (mailboxes.length < 1 || mailboxes.length > MOST_MAILBOXES) throw new Error('Invalid MLS mailbox count.');
      const names = mailboxes.map(identifier);
      if (new Set(names).size < names.length || (after !== null && !isCursor(after))) {
        throw new Error('Invalid MLS fetch cursor or mailboxes.');
      }
      const body = json({ v: 1, mailboxes: names, after: after ?? undefined });
      const read = pageReader(names);
      return ask({ method: 'POST', path: '/qmls/v1/fetch', body, mostBytes: LONGEST_CONTENT, read, current });
    },

    async ack(given, current) {
      if (given.length < 1 || given.length > MOST_ACKNOWLEDGED) throw new Error('Invalid MLS acknowledgement count.');
      const records = given.map(({ mailbox, receipt }) => ({
        mailbox: identifier(mailbox),
        receipt: identifier(receipt),
      }));
      if (records.some((record, at) => records.slice(0, at).some((other) => isSameRecord(record, other)))) {
        throw new Error('Duplicate MLS acknowledgement.');
      }
      const body = json({ v: 1, records });
      return ask({ method: 'POST', path: '/qmls/v1/ack', body, read: ackReader(records.length), current });
    },

    registerPackage: async (request, now) => register(request, now, false),
    registerPackageSettled: async (request, now) => register(request, now, true),

    async registerInvitationPackageSettled(bytes, now) {
      const request = decodePackageRegistration(bytes, now);
      if (request.node !== box) throw new Error('The private registration request names another paired node.');
      const body = json({ ...packageBody(request), registration_receipt: true });
      const read = signedRegistrationReader(request, now);
      return ask({ method: 'PUT', path: packagePath(request.packageId), body, read, untilSettled: true });
    },

    withdrawPackage: async (packageId) => ask({ method: 'DELETE', path: packagePath(packageId), read: readWithdrawn }),
  };
}

/** The key of the home server to which a route leads. */
export const nodeOf = ({ card, cardSerial, cardVerifiedAt }: DeliveryNeeds['route']): string =>
  verifyWitnessCard({ card: toHex(card), cardSerial: String(cardSerial), cardVerifiedAt: String(cardVerifiedAt) });

const json = (value: object): Uint8Array => utf8(JSON.stringify(value));

function identifier(value: string): string {
  if (!isHexKey(value)) throw new Error('Invalid MLS identifier.');
  return value;
}

function slotPath(slot: string, attempt: number): string {
  if (!isAttempt(attempt)) throw new Error('Invalid MLS integer.');
  return `/qmls/v1/slots/${identifier(slot)}/${attempt}`;
}

const packagePath = (packageId: string): string => `/qmls/v1/packages/${identifier(packageId)}`;

const packageBody = ({ packageId, welcomeMailbox, expiresAt }: Package) => ({
  v: 1,
  welcome_mailbox: welcomeMailbox,
  expires_at: expiresAt,
  ciphertext: toBase64(packageCiphertext(packageId, welcomeMailbox)),
});

/** Copies an envelope: the caller may wipe its own at once. */
function copyOfEnvelope(envelope: Uint8Array): Uint8Array {
  if (envelope.length < 1 || envelope.length > LONGEST_ENVELOPE) throw new Error('Invalid MLS envelope.');
  return envelope.slice();
}
