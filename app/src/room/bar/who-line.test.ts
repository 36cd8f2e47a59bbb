import { expect, test } from 'vitest';
import { whoLine } from './who-line.ts';

const [person, agent] = [{ agent: false }, { agent: true }];

test.each([
  [[person], 'Chat · 1 here'],
  [[person, person], 'Chat · 2 here'],
  [[person, agent], 'Chat · 1 person, 1 agent'],
  [[person, agent, person, agent], 'Chat · 2 people, 2 agents'],
])('%j', (here, line) => expect(whoLine('Chat', here)).toBe(line));
