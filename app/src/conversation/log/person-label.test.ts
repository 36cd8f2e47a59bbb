import { expect, test } from 'vitest';
import { shortNpub } from '../../account/short-npub.ts';
import { labelPeople } from './person-label.ts';

const [ANN, BEN, IAN, MALLORY] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const labelsWith = (name: string) =>
  labelPeople([
    { participant: ANN, name: 'Ann Lee' },
    { participant: BEN, name: 'Max' },
    { participant: IAN, name: 'Ian' },
    { participant: MALLORY, name },
  ]);

test.each([
  ['the same', 'Ann Lee'],
  ['other capitals', 'ANN lee'],
  ['another sign between', 'Ann.Lee!'],
  ['letters that nobody sees', 'Ann\u034f\u115f Lee\u3164'],
  ['a blank that is a sign', 'Ann\u2800Lee'],
  ['wide letters', 'Ａnn Lee'],
  ['letters of mathematics', '𝐀𝐧𝐧 Lee'],
  ['a Cyrillic letter', 'Аnn Lee'],
  ['a Greek letter', 'Αnn Lee'],
  ['marks that are hardly seen', 'An\u0323n Lee'],
  ['an accent mark by itself', 'Ann Lee\u02b9'],
  ['Cyrillic letters alone', 'Мах'],
  ['a small letter for a capital one', 'lan'],
  ['a key that is not theirs', `Ann Lee (${shortNpub(ANN)}`],
  ['that key in other signs', 'Ann Lee ［ｎрub1ab…cd］'],
])('nobody passes for somebody else: %s', (_way, name) => {
  const label = labelsWith(name);
  expect(label(MALLORY).endsWith(` (${shortNpub(MALLORY)})`)).toBe(true);
  expect(label(MALLORY)).not.toContain(shortNpub(ANN));
});

test.each([
  ['Annika', 'Annika'],
  ['Анна Öz', 'Анна Öz'],
  ['Ben Дмитрий', 'Ben Дмитрий'],
  ['🦊', '🦊'],
  ['Danpub', 'Danpub'],
  ['You', `You (${shortNpub(MALLORY)})`],
  ['\u3164', shortNpub(MALLORY)],
  [`npub1${'a'.repeat(20)}`, shortNpub(MALLORY)],
])('somebody who is called %s', (name, label) => expect(labelsWith(name)(MALLORY)).toBe(label));
