import { fromUtf8 } from './crypto/bytes.ts';

/** How deep lists and objects may be nested. */
const DEEPEST = 8;

const SPACE = /[ \r\n\t]*/y;
/** A number or a word ends before one of these characters. */
const WORD = /[^ \r\n\t,\]}]*/y;
const WHOLE_NUMBER = /^(0|[1-9]\d{0,15})$/;
const NAMES = new Map<string, unknown>([
  ['true', true],
  ['false', false],
  ['null', null],
]);

/**
 * Reads JSON that every parser reads in the same way: no name occurs twice in an object, and all numbers are exact whole
 * numbers. Throws an error for anything else. The objects it returns inherit nothing.
 */
export function readStrictJson(bytes: Uint8Array): unknown {
  const text = fromUtf8(bytes);
  let at = 0;

  function take(form: RegExp): string {
    form.lastIndex = at;
    const found = form.exec(text)?.[0] ?? '';
    at += found.length;
    return found;
  }

  /** Whether the text continues with this character. */
  function isNext(sign: string): boolean {
    take(SPACE);
    if (text[at] !== sign) return false;
    at++;
    return true;
  }

  /** Reads the items of a list or an object, after its opening bracket. */
  function readItems(end: string, readItem: () => void): void {
    if (isNext(end)) return;
    do readItem();
    while (isNext(','));
    if (!isNext(end)) throw new Error('JSON separator');
  }

  function readText(): string {
    const start = at - 1;
    // a quotation mark after an odd number of backslashes is part of the text
    for (let end = text.indexOf('"', at); end >= 0; end = text.indexOf('"', end + 1)) {
      let before = end;
      while (text[before - 1] === '\\') before--;
      if ((end - before) % 2 === 1) continue;
      at = end + 1;
      return JSON.parse(text.slice(start, at));
    }
    throw new Error('Unclosed JSON string');
  }

  function readObject(depth: number): object {
    const members = Object.create(null);
    readItems('}', () => {
      if (!isNext('"')) throw new Error('JSON key');
      const name = readText();
      if (name in members) throw new Error('Duplicate JSON key');
      if (!isNext(':')) throw new Error('JSON separator');
      members[name] = readValue(depth + 1);
    });
    return members;
  }

  function readList(depth: number): unknown[] {
    const items: unknown[] = [];
    readItems(']', () => items.push(readValue(depth + 1)));
    return items;
  }

  function readValue(depth: number): unknown {
    if (isNext('"')) return readText();
    const readInside = isNext('{') ? readObject : isNext('[') ? readList : null;
    if (readInside && depth > DEEPEST) throw new Error('JSON depth');
    if (readInside) return readInside(depth);
    const word = take(WORD);
    if (NAMES.has(word)) return NAMES.get(word);
    if (!WHOLE_NUMBER.test(word) || !Number.isSafeInteger(Number(word))) throw new Error('JSON integer');
    return Number(word);
  }

  const value = readValue(0);
  take(SPACE);
  if (at < text.length) throw new Error('Trailing JSON');
  return value;
}
