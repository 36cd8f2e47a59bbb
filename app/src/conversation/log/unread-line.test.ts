import { expect, test } from 'vitest';
import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import { ANN, said } from './log-fixture.ts';
import { moveUnreadLine } from './unread-line.ts';

const [earlier, line, later] = ['earlier', 'line', 'later'].map((text, at) => {
  const message = said(ANN, text, at);
  return buildConversation([message]).entryOf(message);
});

const NOW = { isOpening: false, isSeen: false, isLineInSight: false };

test.each([
  ['begins with what came in while the person was away', null, line, { isOpening: true, isSeen: true }, line],
  ['moves up while relays still tell what that was', line, earlier, { isOpening: true, isLineInSight: true }, earlier],
  ['stays when everything has been read', line, null, {}, line],
  ['stays when more comes in below it', line, line, {}, line],
  ['stays when something older arrives late', line, earlier, {}, line],
  ['moves on to what is missed later', line, later, {}, later],
  ['does not move under the reader’s eyes', line, later, { isLineInSight: true }, line],
  ['does not point out what the person sees come in', null, later, { isSeen: true }, null],
] as const)('the line %s', (_, before, first, now, after) => {
  expect(moveUnreadLine(before ?? null, { ...NOW, ...now, first: first ?? null })).toBe(after);
});
