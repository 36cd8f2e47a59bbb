/*
 * Speaks the meeting code service's JSON over `fetch` and turns its replies into checked values.
 * Requests go out through `ask`; all operations but `remove` then pass the reply to `answerTo`,
 * which turns a bad status into a message for people. Apart from the envelope, which goes on
 * unchecked, fields of a reply are tested before they are handed out, and a wrong shape ends in a
 * MeetingCodeError.
 */
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { normaliseMeetingCode } from '../../../lib/words/meeting-code.ts';
import type { Page } from '../open/page.ts';
import {
  type GivenCode,
  MeetingCodeError,
  MeetingCodeNetworkError,
  type MeetingCodeService,
  unavailableMeetingCodeService,
} from './code-service.ts';
import type { SealedMeetingLink } from './sealed-link.ts';

const PATIENCE_MS = 20_000;
const LONGEST_TOKEN = 512;

const NOT_FOUND = 'We could not find that code. Check it and try again';
/**
 * A status that is not listed falls back to NOT_UNDERSTOOD in `answerTo`, so a 500 gives that
 * text.
 */
const REFUSED: Readonly<Record<number, string>> = {
  404: NOT_FOUND,
  429: 'Too many wrong codes came from here. Wait a minute, then try again.',
};
const NOT_UNDERSTOOD = 'The meeting code service does not work as it should. Share the room link instead.';

/** Asks a service over https, in JSON. `address` stands before "/codes". */
function httpMeetingCodeService(address: string, load: typeof fetch): MeetingCodeService {
  async function ask(method: string, code: string | null, body?: object): Promise<Response> {
    const path = code === null ? '/codes' : `/codes/${code}`;
    try {
      // One slash at the end of the address is dropped, so "/api/" and "/api" both lead to
      // "/api/codes". `fetch` rejects when there is no connection or the patience runs out, but
      // not for a status such as 404, so only the former become network errors.
      return await load(address.replace(/\/$/, '') + path, {
        method,
        signal: AbortSignal.timeout(PATIENCE_MS),
        credentials: 'omit',
        ...(body && { body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }),
      });
    } catch {
      throw new MeetingCodeNetworkError();
    }
  }

  async function answerTo(...question: Parameters<typeof ask>): Promise<unknown> {
    const reply = await ask(...question);
    if (!reply.ok) throw new MeetingCodeError(REFUSED[reply.status] ?? NOT_UNDERSTOOD);
    // A body that is not JSON becomes null as well, and the callers' shape checks then refuse it.
    return reply.status === 204 ? null : reply.json().catch(() => null);
  }

  return {
    async resolve(code) {
      const found = await answerTo('GET', code);
      if (isRecord(found) && typeof found.link === 'string') return { link: found.link };
      if (!isRecord(found) || !isWholeNumber(found.expires)) throw new MeetingCodeError(NOT_UNDERSTOOD);
      // the caller that opens it checks it closely
      return { envelope: found.envelope as SealedMeetingLink, expires: found.expires };
    },
    create: async (link, expires) => readGiven(await answerTo('POST', null, { link, expires })),
    async allocate(expires) {
      const given = await answerTo('POST', null, { expires });
      if (!isRecord(given) || !isToken(given.uploadToken)) throw new MeetingCodeError(NOT_UNDERSTOOD);
      return { ...readGiven(given), uploadToken: given.uploadToken };
    },
    async upload(code, uploadToken, envelope) {
      await answerTo('PUT', code, { uploadToken, envelope });
    },
    async remove(code, deleteToken) {
      // This goes round `answerTo` because a 404 is a success here: the code is already gone.
      // Other bad statuses give false, while a network error is still thrown.
      const { ok, status } = await ask('DELETE', code, { deleteToken });
      return ok || status === 404;
    },
  };
}

/** The one that this build names, if any. */
export const codeServiceOf = ({ codeService, network }: Pick<Page, 'codeService' | 'network'>): MeetingCodeService =>
  codeService === undefined ? unavailableMeetingCodeService : httpMeetingCodeService(codeService, network.fetch);

export const isToken = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= LONGEST_TOKEN;

function readGiven(value: unknown): GivenCode {
  // Anything but a record is read as an empty one, so its fields are undefined and fail the check
  // below.
  const { code, expires, deleteToken } = isRecord(value) ? value : {};
  const known = typeof code === 'string' ? normaliseMeetingCode(code) : null;
  if (!known || !isWholeNumber(expires) || !isToken(deleteToken)) throw new MeetingCodeError(NOT_UNDERSTOOD);
  return { code: known, expires, deleteToken };
}
