/*
 * Turns the text of one frame into a typed message, or into null when its shape is wrong; the
 * caller then answers with a notice. The JSON is parsed first, then the type decides how the
 * second element and the rest are checked. Only the shape counts here: whether id and signature
 * fit the content is found out later, in RelayClient.
 */
import { type Event, validateEvent } from 'nostr-tools/core';
import type { Filter } from 'nostr-tools/filter';
import { isRecord } from '../lib/check.ts';

export type Question = ['REQ' | 'COUNT', id: string, ...filters: Filter[]];

/** What a relay's client may say. */
export type ClientMessage =
  ['EVENT' | 'AUTH', Event] | Question | ['NEG-OPEN', string, Filter] | ['CLOSE' | 'NEG-CLOSE', string];

const isText = (value: unknown) => typeof value === 'string';
const isWholeNumber = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0;
const isHex = (value: unknown, length: number) =>
  isText(value) && new RegExp(`^[0-9a-f]{${length}}$`).test(value as string);
/**
 * An empty list passes, so `ids: []` is a valid filter field.
 */
const isListOf = (is: (value: unknown) => boolean) => (value: unknown) => Array.isArray(value) && value.every(is);
const isKeyList = isListOf((value) => isHex(value, 64));

const FILTER_FIELDS: Record<string, (value: unknown) => boolean> = {
  ids: isKeyList,
  authors: isKeyList,
  kinds: isListOf(isWholeNumber),
  since: isWholeNumber,
  until: isWholeNumber,
  limit: isWholeNumber,
  search: isText,
};

export function readClientMessage(text: string): ClientMessage | null {
  const message = parse(text);
  if (!Array.isArray(message)) return null;
  const [type, subject, ...rest] = message;
  if (type === 'EVENT' || type === 'AUTH') return isEvent(subject) ? [type, subject] : null;
  if (!isText(subject)) return null;
  if (type === 'CLOSE' || type === 'NEG-CLOSE') return [type, subject];
  // Whatever follows the filter is dropped, as the relay answers with all ids regardless of the
  // client's opening message.
  if (type === 'NEG-OPEN') return isFilter(rest[0]) ? [type, subject, rest[0]] : null;
  if (type === 'REQ' || type === 'COUNT')
    return rest.length > 0 && rest.every(isFilter) ? [type, subject, ...rest] : null;
  return null;
}

function isEvent(value: unknown): value is Event {
  // validateEvent does not look at id and sig, and takes any number as kind or time, so both gaps
  // are closed here.
  if (!isRecord(value) || !isHex(value.id, 64) || !isHex(value.sig, 128)) return false;
  return isWholeNumber(value.kind) && isWholeNumber(value.created_at) && validateEvent(value);
}

/** A field that this relay does not know would let through more than was asked for. */
function isFilter(value: unknown): value is Filter {
  if (!isRecord(value)) return false;
  return Object.entries(value).every(([name, field]) =>
    /^#[a-zA-Z]$/.test(name) ? isListOf(isText)(field) : FILTER_FIELDS[name]?.(field),
  );
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
