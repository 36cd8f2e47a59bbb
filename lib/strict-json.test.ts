import { expect, test } from 'vitest';
import { utf8 } from './crypto/bytes.ts';
import { readStrictJson } from './strict-json.ts';

const read = (text: string) => readStrictJson(utf8(text));
const nested = (lists: number) => '['.repeat(lists) + ']'.repeat(lists);

test('reads JSON that every parser reads in the same way', () => {
  const text = String.raw` { "a\"b\\" : [ 0, 9007199254740991, true ,false,null ] ,"":{}, "ü\u00fc": "\\" }${'\n'}`;
  expect(read(text)).toEqual(JSON.parse(text));
  expect(read(nested(9))).toEqual(JSON.parse(nested(9)));

  const odd = read('{"__proto__":{"isAdmin":true}}') as Record<string, unknown>;
  expect(Object.keys(odd)).toEqual(['__proto__']);
  expect(odd.isAdmin).toBeUndefined();
  expect('toString' in odd).toBe(false);
});

test('refuses JSON that two parsers could read differently', () => {
  const wrong: Record<string, readonly string[]> = {
    'JSON integer': ['1.0', '-1', '01', '1e3', '9007199254740992', '', 'True', '[1,]', '[,1]', 'undefined'],
    'Duplicate JSON key': ['{"a":1,"a":1}', String.raw`{"a":1,"\u0061":2}`, '[{"b":{"__proto__":1,"__proto__":1}}]'],
    'JSON key': ['{a:1}', '{1:1}', '{"a":1,}'],
    'JSON separator': ['{"a" 1}', '[1 2]', '{"a":1 "b":2}', '[1}', '{"a":1'],
    'Unclosed JSON string': ['"', String.raw`"a\"`, '{"a'],
    'Trailing JSON': ['1 2', '{}{}', 'null]'],
    'JSON depth': [nested(10)],
  };
  for (const [fault, texts] of Object.entries(wrong)) {
    for (const text of texts) expect(() => read(text), text).toThrow(fault);
  }
  for (const text of ['"\n"', String.raw`"\x"`]) expect(() => read(text), text).toThrow(SyntaxError);
  expect(() => readStrictJson(Uint8Array.of(0x22, 0xff, 0x22))).toThrow();
});
