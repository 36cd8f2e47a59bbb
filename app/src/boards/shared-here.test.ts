import { expect, test, vi } from 'vitest';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import { shareWithChat } from './share-with-chat.ts';
import { sharedBoards } from './shared-here.ts';

const LINK = `https://boards.example/#${'a'.repeat(40)}`;
const share = (boardId: string, name: string, invitation = LINK) => ({
  text: JSON.stringify({ type: 'quendle.boards.v1', op: 'share', board: { boardId, name, invitation } }),
});

test('a chat has the boards that were shared there, as they were called last', () => {
  const said = [
    share('1', 'Tea'),
    { text: '{"type":"quendle.boards.v1","op":"list"}' },
    share('2', 'Élan'),
    share('1', ''),
  ];
  expect(sharedBoards(said).map(({ boardId, name }) => [boardId, name])).toEqual([
    ['2', 'Élan'],
    ['1', 'Untitled board'],
  ]);
});

test.each([LINK.slice(0, -1), LINK.replace('https://', 'https://ann@'), LINK.replace('https', 'ftp'), 'here'])(
  'no board is behind %s',
  (link) => {
    expect(sharedBoards([share('1', 'Tea', link)])).toEqual([]);
  },
);

test('one board too many hides none of the others', () => {
  const many = Array.from({ length: 51 }, (_, at) => share(`${at}`, `Board ${at}`));
  const boards = sharedBoards([...many, share('0', 'Tea')]);
  expect([boards.length, boards.some(({ name }) => name === 'Tea')]).toEqual([50, true]);
});

test('a member who shares a board adds it to the boards of the chat, which says so', async () => {
  const said: { readonly text: string }[] = [];
  const [toBoards, toChat] = [vi.fn(async (text: string) => void said.push({ text })), vi.fn(async () => {})];
  const session = {
    channel: () => ({ messages: () => said, send: toBoards }),
    chat: { send: toChat },
  } as unknown as RoomSession;
  const tea = { boardId: '1', name: 'Tea', invitation: LINK };
  await shareWithChat(session, tea, null);
  expect(sharedBoards(said)).toEqual([tea]);
  const words = (host: string) => `Shared board: Tea\nhttps://${host}/j/plosket/#${'a'.repeat(40)}`;
  expect(toChat).toHaveBeenLastCalledWith(words('quendle.invalid'));
  await shareWithChat(session, tea, 'https://chat.example.org');
  expect(toChat).toHaveBeenLastCalledWith(words('chat.example.org'));

  await expect(shareWithChat(session, { ...tea, invitation: 'here' }, null)).rejects.toThrow(
    'cannot be shared in this chat',
  );
  said.push(...Array.from({ length: 50 }, (_, at) => share(`more-${at}`, 'Board')));
  await expect(shareWithChat(session, { ...tea, boardId: '2' }, null)).rejects.toThrow('already has 50 shared boards');
  await shareWithChat(session, tea, null);
  expect(toBoards).toHaveBeenCalledTimes(3);
});
