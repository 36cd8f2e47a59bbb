import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { writeAtomically } from '../atomic-file.ts';

/** The stored settings and counts of the hosted relay. None of them is secret. */
export type RelayHostSettings = {
  readonly v: 1;
  readonly startOnOpen: boolean;
  /** The local day on which the bytes were relayed: `2026-01-31`, or nothing. */
  readonly day: string;
  readonly dayBytes: number;
};

export interface RelaySettingsStore {
  /** The defaults when there is no file that can be used. */
  load(): Promise<RelayHostSettings>;
  save(settings: RelayHostSettings): Promise<void>;
}

export const DEFAULT_SETTINGS: RelayHostSettings = { v: 1, startOnOpen: false, day: '', dayBytes: 0 };
const LONGEST_FILE = 4096;

export function createRelaySettings(file: string): RelaySettingsStore {
  return {
    async load() {
      const text = await readFile(file, 'utf8').catch(() => '');
      return (text.length <= LONGEST_FILE && readSettings(parseJson(text))) || DEFAULT_SETTINGS;
    },
    async save({ v, startOnOpen, day, dayBytes }) {
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      await writeAtomically(file, JSON.stringify({ v, startOnOpen, day, dayBytes }));
    },
  };
}

function readSettings(value: unknown): RelayHostSettings | null {
  if (!isRecord(value) || value.v !== 1) return null;
  const { startOnOpen, day, dayBytes } = value;
  if (typeof startOnOpen !== 'boolean' || typeof day !== 'string' || !/^(?:\d{4}-\d{2}-\d{2})?$/.test(day)) return null;
  return isWholeNumber(dayBytes) && dayBytes >= 0 ? { v: 1, startOnOpen, day, dayBytes } : null;
}

/** The computer's own date, such as `2026-01-31`. */
export function localDay(milliseconds: number): string {
  const date = new Date(milliseconds);
  const twoDigits = (value: number) => `${value}`.padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}
