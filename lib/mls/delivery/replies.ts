import { fromBase64 } from '../../chat/base64.ts';
import { hasExactly, hasOnly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { readStrictJson } from '../../strict-json.ts';
import { checkRegistrationReceipt, type PackageRegistrationRequest } from '../formats/package-registration.ts';
import type { DeliveryClient, MailboxRecord, SlotStatus } from '../rooms/types.ts';
import { isReceiptFor, SLOT_RECEIPT_BYTES } from './slot-receipt.ts';

/** Gives null for whatever does not fit the request. */
export type ReadReply<T> = (status: number, body: Uint8Array) => ReadValue<T> | null;
type ReadValue<T> = { readonly value: T; readonly serverTime: number | null };

type Request = 'capabilities' | 'deposit' | 'depositSlot' | 'fetch' | 'ack';
type ValueOf<Name extends Request> = Extract<Awaited<ReturnType<DeliveryClient[Name]>>, { state: 'ok' }>['value'];

export const LONGEST_ENVELOPE = 1_048_620;
const LAST_ATTEMPT = 0xffff_ffff;
const MOST_IN_PAGE = 64;
const CURSOR = /^[A-Za-z0-9+/=_-]{1,1024}$/;
const RECEIPT_TEXT = /^[0-9a-f]{402}$/;

/** The reasons for which a home server refuses, by status. */
const BOX_REFUSAL_STATUS: Readonly<Record<number, readonly string[]>> = {
  400: ['envelope', 'cursor', 'invalid', 'path', 'body'],
  401: ['authentication', 'replay'],
  403: ['authority'],
  404: ['not-found'],
  409: ['conflict', 'consumed'],
  410: ['expired', 'withdrawn'],
  413: ['body-too-large'],
  415: ['content-type'],
  429: ['busy', 'rate-limited'],
  500: ['internal'],
  503: ['pending', 'clock-unsafe', 'restore-fenced', 'disabled'],
  507: ['quota-grant', 'quota-mailbox', 'quota-packages', 'quota-slots', 'full'],
};

type Answer<Code extends string> = {
  readonly code: Code;
  readonly serverTime: number;
  readonly fields: Readonly<Record<string, unknown>>;
};

export const isCursor = (value: unknown): value is string => typeof value === 'string' && CURSOR.test(value);

export const receiptOf = (envelope: Uint8Array): string => toHex(sha256(envelope));

export function readRefusal(status: number, body: Uint8Array): Pick<Answer<string>, 'code' | 'serverTime'> | null {
  const answer = readAnswer(body);
  if (!answer || !hasExactly(answer.fields, []) || !BOX_REFUSAL_STATUS[status]?.includes(answer.code)) return null;
  return { code: answer.code, serverTime: answer.serverTime };
}

/** `parse` throws for what is no list of capabilities. */
export const capabilitiesReader =
  (parse: (body: Uint8Array) => string): ReadReply<ValueOf<'capabilities'>> =>
  (status, body) => {
    if (status !== 200) return null;
    try {
      return { value: { installation: parse(body) }, serverTime: null };
    } catch {
      return null;
    }
  };

export const depositReader =
  (envelope: Uint8Array): ReadReply<ValueOf<'deposit'>> =>
  (status, body) => {
    const answer = readAccepted(status, body, { stored: 201, duplicate: 200 });
    if (!answer || !hasOnly(answer.fields, ['receipt', 'welcome'])) return null;
    const { code, fields, serverTime } = answer;
    const { receipt } = fields;
    const welcomeAcknowledged = 'welcome' in fields ? readAcknowledged(fields.welcome) : null;
    if (receipt !== receiptOf(envelope) || welcomeAcknowledged === undefined) return null;
    return { value: { duplicate: code === 'duplicate', receipt, welcomeAcknowledged }, serverTime };
  };

/** Undefined for anything else than an answer to that. */
function readAcknowledged(welcome: unknown): boolean | undefined {
  if (!isRecord(welcome) || !hasExactly(welcome, ['acknowledged'])) return undefined;
  return typeof welcome.acknowledged === 'boolean' ? welcome.acknowledged : undefined;
}

type AskedSlot = { readonly box: string; readonly slot: string; readonly attempt: number };

export const slotDepositReader =
  (asked: AskedSlot, envelope: Uint8Array): ReadReply<ValueOf<'depositSlot'>> =>
  (status, body) => {
    const answer = readAccepted(status, body, { won: 201, duplicate: 200, taken: 409 });
    if (!answer || !hasOnly(answer.fields, ['attempt', 'receipt', 'signed_receipt'])) return null;
    const { code: outcome, fields, serverTime } = answer;
    const { attempt, receipt } = fields;
    if (!isAttempt(attempt) || !isHexKey(receipt)) return null;
    if (outcome !== 'taken' && (attempt !== asked.attempt || receipt !== receiptOf(envelope))) return null;
    const isSigned = 'signed_receipt' in fields;
    const signedReceipt = isSigned ? readSignedReceipt(asked, attempt, receipt, fields.signed_receipt) : null;
    if (isSigned && !signedReceipt) return null;
    return { value: { outcome, attempt, receipt, signedReceipt }, serverTime };
  };

export const slotStatusReader =
  (asked: AskedSlot): ReadReply<SlotStatus> =>
  (status, body) => {
    const answer = readAccepted(status, body, { empty: 200, filled: 200, expired: 200, void: 200 });
    if (!answer) return null;
    const { code: state, fields, serverTime } = answer;
    if (state === 'empty') return hasExactly(fields, []) ? { value: { state }, serverTime } : null;
    const names = ['attempt', 'receipt', 'signed_receipt'];
    if (!hasExactly(fields, state === 'filled' ? [...names, 'envelope'] : names)) return null;
    const { attempt, receipt } = fields;
    // a void attempt is told by the one that took its place
    if (!isAttempt(attempt) || !isHexKey(receipt) || (attempt === asked.attempt) === (state === 'void')) return null;
    const signedReceipt = readSignedReceipt(asked, attempt, receipt, fields.signed_receipt);
    if (!signedReceipt) return null;
    if (state !== 'filled') return { value: { state, attempt, receipt, signedReceipt }, serverTime };
    const envelope = readEnvelope(fields.envelope, receipt);
    return envelope && { value: { state, attempt, receipt, signedReceipt, envelope }, serverTime };
  };

export const pageReader =
  (mailboxes: readonly string[]): ReadReply<ValueOf<'fetch'>> =>
  (status, body) => {
    const answer = readAccepted(status, body, { ok: 200 });
    if (!answer || !hasOnly(answer.fields, ['records', 'next'])) return null;
    const { records: given, next = null } = answer.fields;
    if (!Array.isArray(given) || given.length > MOST_IN_PAGE || (next !== null && !isCursor(next))) return null;
    const records: MailboxRecord[] = [];
    for (const each of given) {
      const record = readMailboxRecord(each);
      if (!record || !mailboxes.includes(record.mailbox) || records.some((other) => isSameRecord(other, record))) {
        return null;
      }
      records.push(record);
    }
    return { value: { records, next }, serverTime: answer.serverTime };
  };

export const ackReader =
  (most: number): ReadReply<ValueOf<'ack'>> =>
  (status, body) => {
    const answer = readAccepted(status, body, { deleted: 200, marked: 200 });
    if (!answer || !hasExactly(answer.fields, ['acked'])) return null;
    const { acked } = answer.fields;
    if (!isWholeNumber(acked) || acked > most) return null;
    return { value: { deleted: answer.code === 'deleted', acked }, serverTime: answer.serverTime };
  };

export const readRegistered: ReadReply<{ readonly fresh: boolean }> = (status, body) => {
  const answer = readAccepted(status, body, { registered: 201, unchanged: 200 });
  if (!answer || !hasExactly(answer.fields, [])) return null;
  return { value: { fresh: answer.code === 'registered' }, serverTime: answer.serverTime };
};

export type SignedRegistration = { readonly fresh: boolean; readonly registrationReceipt: Uint8Array };

/** `now` in whole seconds, as this device has it. */
export const signedRegistrationReader =
  (request: PackageRegistrationRequest, now: number): ReadReply<SignedRegistration> =>
  (status, body) => {
    const answer = readAccepted(status, body, { registered: 201, unchanged: 200 });
    if (!answer || !hasExactly(answer.fields, ['registrationReceipt'])) return null;
    const { code, fields, serverTime } = answer;
    if (typeof fields.registrationReceipt !== 'string' || !RECEIPT_TEXT.test(fields.registrationReceipt)) return null;
    const registrationReceipt = fromHex(fields.registrationReceipt);
    try {
      checkRegistrationReceipt(registrationReceipt, request, Math.max(now, serverTime));
    } catch {
      return null;
    }
    return { value: { fresh: code === 'registered', registrationReceipt }, serverTime };
  };

export const readWithdrawn: ReadReply<void> = (status, body) => {
  const answer = readAccepted(status, body, { withdrawn: 200 });
  return answer && hasExactly(answer.fields, []) ? { value: undefined, serverTime: answer.serverTime } : null;
};

function readAnswer(body: Uint8Array): Answer<string> | null {
  let value: unknown;
  try {
    value = readStrictJson(body);
  } catch {
    return null;
  }
  if (!isRecord(value)) return null;
  const { v, code, server_time: serverTime, ...fields } = value;
  if (v !== 1 || typeof code !== 'string' || !isWholeNumber(serverTime)) return null;
  return { code, serverTime, fields };
}

/** `codes` says with which status each goes. */
function readAccepted<Code extends string>(
  status: number,
  body: Uint8Array,
  codes: Readonly<Record<Code, number>>,
): Answer<Code> | null {
  const answer = readAnswer(body);
  const isKnown = answer && Object.hasOwn(codes, answer.code) && codes[answer.code as Code] === status;
  return isKnown ? (answer as Answer<Code>) : null;
}

export const isAttempt = (value: unknown): value is number =>
  isWholeNumber(value) && value >= 0 && value <= LAST_ATTEMPT;

/** The text is not read if it is too long for so many bytes. */
function readBytes(value: unknown, most: number): Uint8Array | null {
  if (typeof value !== 'string' || value === '' || value.length > 4 * Math.ceil(most / 3)) return null;
  const bytes = fromBase64(value);
  return bytes && bytes.length <= most ? bytes : null;
}

function readEnvelope(value: unknown, receipt: string): Uint8Array | null {
  const envelope = readBytes(value, LONGEST_ENVELOPE);
  return envelope && receiptOf(envelope) === receipt ? envelope : null;
}

function readSignedReceipt(
  { box, slot }: AskedSlot,
  attempt: number,
  receipt: string,
  value: unknown,
): Uint8Array | null {
  const signed = readBytes(value, SLOT_RECEIPT_BYTES);
  return signed && isReceiptFor(signed, { box, slot, attempt, receipt }) ? signed : null;
}

function readMailboxRecord(value: unknown): MailboxRecord | null {
  if (!isRecord(value) || !hasExactly(value, ['mailbox', 'receipt', 'envelope'])) return null;
  const { mailbox, receipt } = value;
  if (!isHexKey(mailbox) || !isHexKey(receipt)) return null;
  const envelope = readEnvelope(value.envelope, receipt);
  return envelope && { mailbox, receipt, envelope };
}

type RecordName = Omit<MailboxRecord, 'envelope'>;

export const isSameRecord = (one: RecordName, other: RecordName): boolean =>
  one.mailbox === other.mailbox && one.receipt === other.receipt;
