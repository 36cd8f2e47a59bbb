import { expect, it } from 'vitest';
import { assertCompleteStoredQuery } from './stored-query.ts';

const outcome = (queried: string[], eosed: string[], unavailable: string[]) => ({ queried, eosed, unavailable });

it('accepts an answer when the outcome of every relay is known', () => {
  assertCompleteStoredQuery(outcome(['a', 'b'], ['b'], ['a']));
});

it.each([
  ['no report', undefined, 'returned no source outcomes'],
  ['all unavailable', outcome(['a'], [], ['a']), 'lacks a real EOSE'],
  ['one relay twice', outcome(['a', 'a'], ['a'], []), 'lacks a real EOSE'],
  ['answered and unavailable', outcome(['a', 'b'], ['a'], ['a']), 'every queried source exactly once'],
  ['one missing', outcome(['a', 'b'], ['a'], []), 'every queried source exactly once'],
  ['one that was not asked', outcome(['a'], ['b'], []), 'every queried source exactly once'],
])('refuses: %s', (_name, value, message) => expect(() => assertCompleteStoredQuery(value)).toThrow(message));
