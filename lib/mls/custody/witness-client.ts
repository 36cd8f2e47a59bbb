import type { DeviceLink, LinkAnswer } from '../../device-link/ports.ts';
import type { Clock } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import type { WitnessAnswer } from '../engine/types.ts';
import type { WitnessConnection } from './types.ts';

type WitnessClientNeeds = {
  readonly request: DeviceLink['request'];
  readonly routeId: string;
  readonly clock: Clock;
};

const PATHS = { read: '/qmls-witness/v1/read', advance: '/qmls-witness/v1/advance' } as const;
const LONGEST_REQUEST = 256;
const RECEIPT_BYTES = 170;
const VERSION = 1;
const LONGEST_WAIT_MS = 20_000;

/** What the second byte of a receipt says, by the status with which it comes. */
const OUTCOMES: ReadonlyMap<number, number> = new Map([
  [200, 0],
  [409, 1],
  [410, 2],
]);

/** Carries requests to the witness. What they and the receipts mean, the engine knows. */
export function createWitnessClient({ request, routeId, clock }: WitnessClientNeeds): Omit<WitnessConnection, 'close'> {
  const post = (path: string) => async (asked: Uint8Array) => {
    if (asked.length < 1 || asked.length > LONGEST_REQUEST) throw new Error('Invalid witness request size.');
    // no authorisation: who writes is known from the link
    const message = { routeId, method: 'POST', path, authorization: '', body: asked.slice() } as const;
    return parseWitnessReceipt(
      await inTime(clock, LONGEST_WAIT_MS, 'The witness did not answer in time.', () => request(message)),
    );
  };
  return { read: post(PATHS.read), advance: post(PATHS.advance) };
}

export function parseWitnessReceipt({ status, body, witnessRefused }: LinkAnswer): WitnessAnswer {
  if (status === 403 && witnessRefused === true) return { type: 'refused' };
  const isReceipt = body.length === RECEIPT_BYTES && body[0] === VERSION && body[1] === OUTCOMES.get(status);
  return isReceipt ? { type: 'receipt', receipt: body.slice() } : { type: 'unavailable' };
}
