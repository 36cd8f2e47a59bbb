/*
 * Turns signed HTTP requests into calls on the box, and what the box returns into a status with a
 * JSON body. A request passes `faultOf` first, then `act` picks the call from the path, and
 * successful requests that may change something go to the journal. On creation the journal is
 * played back through `act`, which fills the box again before the first answer.
 */
import type { Event } from 'nostr-tools/core';
import { verifyEvent } from 'nostr-tools/pure';
import { fromHex, fromUtf8, toBase64, toHex, utf8 } from '../lib/crypto/bytes.ts';
import { sha256 } from '../lib/crypto/hash.ts';
import type { LinkAnswer, LinkRequest } from '../lib/device-link/ports.ts';
import { encodePackageRegistration } from '../lib/mls/formats/package-registration.ts';
import { isSameTags } from '../lib/nostr/event.ts';
import { toBase32 } from '../lib/nostr/onion-host.ts';
import type { Journal } from './event-journal.ts';
import type { createMlsBox } from './mls-box.ts';

type Request = Omit<LinkRequest, 'routeId' | 'method'> & { readonly method: string };
type Told = readonly [status: number, code: string, fields?: object];

const ID = '([0-9a-f]{64})';
/**
 * Only the first three forms capture anything. Fetch, ack and capabilities leave all groups
 * undefined, so `act` comes to them last.
 */
const ROUTE = new RegExp(
  `^/qmls/v1/(?:(mailboxes)/${ID}/records|(packages)/${ID}|(slots)/${ID}/(\\d+)(/status)?|fetch|ack|capabilities)$`,
);
const READING = /\/(fetch|status)$/;
const HTTP_AUTHORISATION = 27_235;
/** How far the date of a signature may be from the clock here, in seconds. */
const LIFETIME = 120;
const MOST_AHEAD = 30;

/** A request that has changed something, with its body as base64. */
export type MlsDeed = readonly [method: string, path: string, body: string];

/** How a home server is asked for what `box` keeps: each request signed by a device, and each signature good for one. */
export function createMlsStore(box: ReturnType<typeof createMlsBox>, now: () => number, journal?: Journal<MlsDeed>) {
  const used = new Set<string>();
  // Past deeds skip `faultOf`, as their signatures are not in the journal, and are not appended a
  // second time.
  for (const [method, path, body] of journal?.read().values ?? []) {
    act({ method, path, body: new Uint8Array(Buffer.from(body, 'base64')) });
  }

  /** Why a request is not answered; null for one that is. */
  function faultOf({ method, path, authorization, body }: Request): string | null {
    const event = readEvent(authorization);
    // The signed event must name this node, the path, the method and the hash of the body, so a
    // signature made for one request fits no other.
    const tags = [
      ['u', `http://${toBase32(fromHex(box.homeBox))}${path}`],
      ['method', method],
      ['payload', toHex(sha256(body))],
    ];
    // With the clock at 1000, dates from 881 to 1030 pass. An unreadable header gives null here
    // and fails at the first comparison.
    const isRight =
      event?.kind === HTTP_AUTHORISATION &&
      isSameTags(event.tags, tags) &&
      event.created_at > now() - LIFETIME &&
      event.created_at <= now() + MOST_AHEAD &&
      verifyEvent(event);
    if (!isRight) return 'authentication';
    // An id is noted only once its signature has proved right, so a forged request can't use up
    // the id of a real one.
    if (used.has(event.id)) return 'replay';
    used.add(event.id);
    return null;
  }

  function act({ method, path, body }: Omit<Request, 'authorization'>): Told {
    const [, mailboxes, mailbox = '', packages, packageId = '', slots, slot = '', number, isStatus] =
      ROUTE.exec(path) ?? [];
    const attempt = Number(number);
    if (mailboxes) {
      const answer = box.deposit(mailbox, body);
      if (answer.state === 'refused') return [507, answer.code];
      const { duplicate, receipt, welcomeAcknowledged: acknowledged } = answer.value;
      const fields = acknowledged === null ? { receipt } : { receipt, welcome: { acknowledged } };
      return duplicate ? [200, 'duplicate', fields] : [201, 'stored', fields];
    }
    // The path of a status also fills `slots`, so it must be handled before the deposit below.
    if (slots && isStatus) {
      const { value } = box.slotStatus(slot, attempt);
      if (value.state === 'empty') return [200, 'empty'];
      const receipt = toHex(sha256(value.envelope));
      const signed = { attempt, receipt, signed_receipt: toBase64(value.signedReceipt) };
      return [200, 'filled', { ...signed, envelope: toBase64(value.envelope) }];
    }
    if (slots) {
      const { outcome, receipt, signedReceipt } = box.depositSlot(slot, attempt, body).value;
      // 409 also keeps a lost attempt out of the journal, which takes statuses under 300.
      const status = { won: 201, duplicate: 200, taken: 409 }[outcome];
      return [status, outcome, { attempt, receipt, signed_receipt: toBase64(signedReceipt) }];
    }
    if (packages && method === 'DELETE') {
      if (!box.hasPackage(packageId)) return [404, 'not-found'];
      box.withdrawPackage(packageId);
      return [200, 'withdrawn'];
    }

    // Parsing waits until here because the body of a deposit is the bare envelope, not JSON.
    const asked = JSON.parse(fromUtf8(body));
    if (packages) {
      const { welcome_mailbox: welcomeMailbox, expires_at: expiresAt, registration_receipt: isSigned } = asked;
      // Asked before registering, since afterwards the package would be known in any case.
      const isKnown = box.hasPackage(packageId);
      const names = { node: box.homeBox, installation: box.installation, packageId, welcomeMailbox, expiresAt };
      const receipt = box.registerPackage(encodePackageRegistration(names));
      const fields = isSigned ? { registrationReceipt: toHex(receipt) } : {};
      return isKnown ? [200, 'unchanged', fields] : [201, 'registered', fields];
    }
    if (path.endsWith('/ack')) {
      let acked = 0;
      // Receipts that match no record add 0, so the sum tells how many were really deleted.
      for (const { mailbox: from, receipt } of asked.records) acked += box.ack(from, receipt).value.acked;
      return [200, 'deleted', { acked }];
    }
    const { records, next } = box.fetch(asked.mailboxes, asked.after).value;
    return [200, 'ok', { records: records.map((each) => ({ ...each, envelope: toBase64(each.envelope) })), next }];
  }

  return {
    answer(request: Request): LinkAnswer {
      const { method, path, body } = request;
      const fault = faultOf(request);
      // This answer is bytes rather than JSON, so it leaves before the common ending, though it
      // needs a valid signature like the rest.
      if (!fault && path === '/qmls/v1/capabilities') return { status: 200, body: box.capabilities() };
      const told: Told = fault ? [401, fault] : ROUTE.test(path) ? act(request) : [404, 'not-found'];
      const [status, code, fields] = told;
      // Reads are left out, because playing them back would change nothing.
      if (status < 300 && !READING.test(path)) journal?.append([method, path, toBase64(body)]);
      return { status, body: utf8(JSON.stringify({ v: 1, code, server_time: Math.floor(now()), ...fields })) };
    },
  };
}

function readEvent(authorization: string): Event | null {
  try {
    return JSON.parse(atob(authorization.replace(/^Nostr /, '')));
  } catch {
    // A header that is not base64 or not JSON ends as 401 instead of an exception.
    return null;
  }
}
