/*
 * Checks that the parser gives back a correct list with equal content, and null for the whole list
 * once a single rule is broken.
 */
import { expect, test } from 'vitest';
import { parseAgentActions } from './agent-actions.ts';

const input = { id: 'tone', label: 'In which tone?', required: true };
const action = { id: 'summary', label: 'Write a summary', description: 'One page at most', inputs: [input] };

test('one error in an agent’s offers makes all of them invalid', () => {
  expect(parseAgentActions([action])).toEqual([action]);
  // The nine actions have different ids, so that only the limit of 8 can refuse them.
  const faulty = [
    [action, action],
    [{ ...action, price: 1 }],
    [{ ...action, label: ' ' }],
    [{ ...action, inputs: [input, input] }],
    [{ ...action, inputs: [{ ...input, required: 'yes' }] }],
    [{ ...action, inputs: [{ ...input, id: 'Tone' }] }],
    Array.from({ length: 9 }, (_, at) => ({ ...action, id: `a${at}` })),
    { 0: action },
  ];
  expect(faulty.map(parseAgentActions)).toEqual(faulty.map(() => null));
});
