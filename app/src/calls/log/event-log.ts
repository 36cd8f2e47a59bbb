import type { Clock } from '../../../../lib/flow/clock.ts';

/** What happened on a call, to find out why somebody was not heard. It tells nobody's key and no address. */
export type CallEventLog = {
  record(kind: string, device?: string, detail?: string): void;
  /** A line for each, with the seconds since the log began. */
  format(): readonly string[];
};

const KEPT_MS = 600_000;
const MOST_ENTRIES = 400;
const LONGEST_DETAIL = 80;
const SHORT_KEY = 8;

/** A key, or part of a description: those are dropped whole. */
const SECRET = /[0-9a-f]{16}|v=0|m=audio|m=video|a=candidate|a=fingerprint|candidate:|ice-ufrag|ice-pwd/i;

export function createCallEventLog(clock: Pick<Clock, 'steadyMs'>): CallEventLog {
  const began = clock.steadyMs();
  let entries: readonly { readonly atMs: number; readonly text: string }[] = [];
  return {
    record(kind, device = '', detail = '') {
      const atMs = clock.steadyMs() - began;
      const text = [kind, shortKey(device), shortDetail(detail)].filter(Boolean).join(' ');
      const kept = entries.filter((entry) => entry.atMs >= atMs - KEPT_MS);
      entries = [...kept, { atMs, text }].slice(-MOST_ENTRIES);
    },
    format: () => entries.map(({ atMs, text }) => `+${(atMs / 1000).toFixed(1)}s ${text}`),
  };
}

/** Enough of a device's key to tell it from the others. */
export const shortKey = (device: string): string =>
  /^[0-9a-f]{8,}$/i.test(device.trim()) ? device.trim().slice(0, SHORT_KEY).toLowerCase() : '';

function shortDetail(detail: string): string {
  const text = detail.trim();
  if (SECRET.test(text)) return '';
  return text.length > LONGEST_DETAIL ? `${text.slice(0, LONGEST_DETAIL)}...` : text;
}
