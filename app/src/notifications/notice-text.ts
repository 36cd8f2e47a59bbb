import type { ChatMessage } from '../../../lib/chat/message.ts';
import { beginningOf, messagePlainText, replySnippet } from '../conversation/text/message-words.ts';

/** What stands in a notice of the system. Of those with the same tag, the newest takes the place of the others. */
export type NoticeText = { readonly title: string; readonly body: string; readonly tag: string };

/** The desktop shows no longer ones. */
const LONGEST_TITLE = 160;
const LONGEST_BODY = 400;

/** The beginning of the tags of all notices from a room. */
export const roomTag = (roomId: string) => `quendle:${roomId}:`;
const tagOf = (roomId: string, about: string) => roomTag(roomId) + about;

/** Each conversation has one. A channel may be called "knock". */
export const messageTag = ({ roomId, channel }: Pick<Room, 'roomId' | 'channel'>) =>
  tagOf(roomId, channel === undefined ? 'Chat' : `#${channel}`);
export const knockTag = (roomId: string) => tagOf(roomId, 'knock');

type Room = { readonly roomId: string; readonly channel?: string; readonly title: string };

/** `said` is null for a person who does not want others to read it over their shoulder. */
export const messageNotice = (
  { title, ...room }: Room,
  said: { readonly by: string; readonly message: ChatMessage } | null,
): NoticeText => ({
  title: beginningOf(title, LONGEST_TITLE),
  body: said ? beginningOf(`${said.by}: ${wordsOf(said.message)}`, LONGEST_BODY) : 'New message',
  tag: messageTag(room),
});

export const knockNotice = ({ roomId, title }: Room, name: string): NoticeText => ({
  title: beginningOf(`${name} wants to join`, LONGEST_TITLE),
  body: beginningOf(`Asking to join ${title}.`, LONGEST_BODY),
  tag: knockTag(roomId),
});

export const callNotice = ({ roomId, title }: Room, callId: string, caller: string): NoticeText => ({
  title: beginningOf(title, LONGEST_TITLE),
  body: beginningOf(`${caller} is calling`, LONGEST_BODY),
  tag: tagOf(roomId, `call:${callId}`),
});

/** The room will destroy itself. */
export const destructNotice = ({ roomId, title }: Room, body: string): NoticeText => ({
  title: beginningOf(title, LONGEST_TITLE),
  body: beginningOf(body, LONGEST_BODY),
  tag: tagOf(roomId, 'destruct'),
});

/** The words of a message. One with only a file or a sticker says something, too. */
const wordsOf = (message: ChatMessage) => messagePlainText(message.text).trim() || replySnippet(message);
