import { expect, test } from 'vitest';
import { whoIsHere } from './who-line.ts';

const [person, agent] = [{ agent: false }, { agent: true }];

test.each([
  [[person], '1 here'],
  [[person, person], '2 here'],
  [[person, agent], '1 person, 1 agent'],
  [[person, agent, person, agent], '2 people, 2 agents'],
])('%j', (here, line) => expect(whoIsHere(here)).toBe(line));
