/*
 * Signs HTTP authorisation events for a fixed set of home box requests. A request is first reduced
 * to a checked copy; then a confirmed read of the vault tells whether its scope is approved, and
 * if not, the person is asked and the approval stored. A second confirmed read checks the approval
 * again, picks a date and signs. The dates and the latest time seen are kept in memory and shared
 * by all calls on one signing object, so that repeats of a request get different events.
 */
import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { signEvent } from '../../nostr/event.ts';
import { toBase32 } from '../../nostr/onion-host.ts';
import { authorisationHeader, HTTP_AUTHORISATION } from '../../nostr/signed-post.ts';
import { type AskConsent, type Consent, isApproved, isConsented } from './consent.ts';
import { createPendingReplies } from './pending-replies.ts';
import { type RecordAccess, type VaultContext, withUsableDevice } from './record-access.ts';
import type { SigningScope } from './vault-record.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

/** A request to the home box where a group's records lie. */
export type BoxRequest = {
  readonly v: 1;
  /** The key of the box. */
  readonly box: string;
  readonly method: string;
  readonly path: string;
  /** The SHA-256 of what is sent. */
  readonly payload: string;
};

export type BoxAuthorization = {
  readonly v: 1;
  readonly device: string;
  /** The header that goes with the request. */
  readonly authorization: string;
};

export interface BoxRequestSigning {
  /** Asks the person once for each home box. */
  signBoxRequestV1(context: VaultContext, request: BoxRequest, ask: AskConsent): Promise<VaultResult<BoxAuthorization>>;
  /** Whether this is what was signed for the request, and still counts. */
  acceptBoxReply(request: BoxRequest, reply: BoxAuthorization): VaultResult<BoxAuthorization>;
}

const REQUEST_FIELDS = ['v', 'box', 'method', 'path', 'payload'];
/**
 * Both ends of each pattern are anchored, so a longer path or a query is not signed. Slot numbers
 * have no leading zeros, which leaves one spelling for each number.
 */
const ROUTES = [
  ['PUT', /^\/qmls\/v1\/mailboxes\/[0-9a-f]{64}\/records$/],
  ['POST', /^\/qmls\/v1\/fetch$/],
  ['POST', /^\/qmls\/v1\/ack$/],
  ['PUT', /^\/qmls\/v1\/packages\/[0-9a-f]{64}$/],
  ['DELETE', /^\/qmls\/v1\/packages\/[0-9a-f]{64}$/],
  ['PUT', /^\/qmls\/v1\/slots\/[0-9a-f]{64}\/(0|[1-9]\d{0,9})$/],
  ['POST', /^\/qmls\/v1\/slots\/[0-9a-f]{64}\/(0|[1-9]\d{0,9})\/status$/],
  ['GET', /^\/qmls\/v1\/capabilities$/],
] as const;
/**
 * The patterns let through ten digits, up to 9999999999, so the number needs this bound as well.
 */
const LAST_ATTEMPT = 0xffff_ffff;
const NOTHING = toHex(sha256(new Uint8Array()));

const LIFETIME_SECONDS = 120;
/** The box takes each authorisation once. So the same request gets a later date each time, up to here. */
const MOST_AHEAD_SECONDS = 30;
const MOST_REQUESTS_AT_ONCE = 1024;

export function createBoxRequestSigning(
  access: RecordAccess,
  approve: Consent['approve'],
  now: () => number,
): BoxRequestSigning {
  const replies = createPendingReplies<BoxAuthorization>(now);
  /** The latest date of each request. */
  const dates = new Map<string, number>();
  // The latest time at which signing was tried. Old dates are forgotten as time passes, so after a
  // step back of the clock one of them could be given out again. A request dated 100 is forgotten
  // at 105; back at 100 it would get 100 once more.
  let latest = 0;

  /** Null when there is none left for now. */
  function nextDate(request: string, at: number): number | null {
    // A date equal to at must stay, or a second call within the same second would get it again.
    // Earlier ones can go, since the next date is at least at anyway.
    for (const [each, date] of dates) if (date < at) dates.delete(each);
    const last = dates.get(request);
    if (last === undefined && dates.size >= MOST_REQUESTS_AT_ONCE) return null;
    // With at = 100 a repeated request gets 100, 101 and so on to 130, and then null. At 101 it
    // can have 131.
    const date = Math.max(at, (last ?? 0) + 1);
    if (date > at + MOST_AHEAD_SECONDS) return null;
    dates.set(request, date);
    return date;
  }

  return {
    async signBoxRequestV1(context, given, ask) {
      const request = readRequest(given);
      if (!request) return refused('malformed');
      const { principal, persona } = context;

      const seen = await access.readConfirmed(
        context,
        withUsableDevice(now, ({ device: { device }, policy }) => {
          const scope: SigningScope = {
            principal,
            persona,
            device,
            homeBox: request.box,
            method: 'signBoxRequestV1/1',
          };
          return granted({ scope, isKnown: isApproved(policy, scope) });
        }),
      );
      if (!seen.ok) return seen;
      const { scope, isKnown } = seen.value;
      if (!isKnown) {
        const isAllowed = await isConsented(ask, scope);
        // The person may have answered long after the window's context ended, and then not even a
        // yes may be stored.
        if (!context.current()) return refused('stale');
        if (!isAllowed) return refused('denied');
        const approved = await approve(context, scope);
        if (!approved.ok) return approved;
      }

      const signed = await access.readConfirmed(
        context,
        withUsableDevice(now, ({ device, policy }, at) => {
          // The first read may be out of date by now: the permission can have been withdrawn or
          // the device replaced while the person was asked.
          if (device.device !== scope.device || !isApproved(policy, scope)) return refused('unauthorised');
          if (at < latest) return refused('busy');
          latest = at;
          // Dates are counted per persona, device and request, so different requests may share a
          // second.
          const date = nextDate(JSON.stringify([persona, device.device, textOf(request)]), at);
          if (date === null) return refused('busy');
          const authorization = authorisationHeader(signEvent(eventFor(request, date), device.secretKey));
          const reply: BoxAuthorization = Object.freeze({ v: 1, device: device.device, authorization });
          // The lifetime runs from the event's date and not from now: a reply dated 30 seconds
          // ahead counts until 150 seconds from now.
          return granted({ reply, validBefore: device.credentialExpiresAt, deadline: date + LIFETIME_SECONDS });
        }),
      );
      if (!signed.ok) return signed;
      // Another call may have seen a later time, or the clock may have gone back, since the event
      // was signed. It is then withheld, and its date stays used.
      if (now() < latest) return refused('busy');
      const { reply, validBefore, deadline } = signed.value;
      return replies.handOut(reply, { context, request: textOf(request), validBefore, deadline });
    },

    acceptBoxReply(given, reply) {
      const request = readRequest(given);
      return request ? replies.accept(reply, textOf(request)) : refused('malformed');
    },
  };
}

/** A copy, if the device may sign it at all. */
function readRequest(value: unknown): BoxRequest | null {
  if (!isRecord(value) || !hasExactly(value, REQUEST_FIELDS)) return null;
  const { v, box, method, path, payload } = value;
  if (v !== 1 || !isHexKey(box) || !isHexKey(payload) || typeof path !== 'string') return null;
  for (const [known, form] of ROUTES) {
    const route = method === known && form.exec(path);
    if (!route || Number(route[1] ?? 0) > LAST_ATTEMPT) continue;
    // Without a body the payload must be the digest of nothing. PUT and POST may carry any digest,
    // that one included.
    const hasBody = known !== 'GET' && known !== 'DELETE';
    return hasBody || payload === NOTHING ? { v, box, method: known, path, payload } : null;
  }
  return null;
}

const textOf = ({ v, box, method, path, payload }: BoxRequest): string =>
  JSON.stringify([v, box, method, path, payload]);

/**
 * Box, path, method and payload are all bound by the signature. Between repeats for one device
 * just the date differs, and that is what gives each event its own id.
 */
const eventFor = ({ box, method, path, payload }: BoxRequest, date: number) => ({
  kind: HTTP_AUTHORISATION,
  created_at: date,
  tags: [
    ['u', `http://${toBase32(fromHex(box))}${path}`],
    ['method', method],
    ['payload', payload],
  ],
  content: '',
});
