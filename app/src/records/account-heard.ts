import { isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

const HEARD = 'quendle.account-heard.v1.';

/** When this device last knew all that the account's other devices had told of its rooms. 0 for never. */
export const accountHeardAt = (store: PersonStore, account: string): Seconds =>
  readRecord(store, HEARD + account, (value) => (isWholeNumber(value) ? value : null)) ?? 0;

export const noteAccountHeard = (store: PersonStore, account: string, now: Seconds): void =>
  writeRecord(store, HEARD + account, now);
