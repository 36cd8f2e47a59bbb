import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { KeptFiles } from '../../../../lib/files/kept-files.ts';
import { forgetRetracted } from './forget-retracted.ts';

const say = (participant: string, id: string, more: Partial<ChatMessage> = {}) =>
  ({ participant, id, text: id, sentAt: 1, ...more }) as ChatMessage;

const files = (...hashes: readonly string[]) => ({
  attachments: hashes.map((sha256) => ({ sha256, key: '', url: `https://files.example/${sha256}` })),
});

test('what people take back leaves this device, also when the message itself comes later, and nothing else does', () => {
  const forget = vi.fn<KeptFiles['forget']>(async () => {});
  const heard = forgetRetracted({ forget });
  const forgotten = () => forget.mock.calls.map((call) => call.join(' of '));
  const photos = say('ann', 'photos', files('garden', 'tea'));
  const film = say('ann', 'film', files('trip'));
  const corrected = say('ann', 'corrected', { replaces: 'photos', ...files('garden') });
  const retracted = say('ann', 'retracted', { retracts: 'film' });

  heard([photos, say('ben', 'not his', { retracts: 'photos' }), corrected, retracted]);
  expect(forgotten()).toEqual(['tea of ann']);
  heard([film, photos, corrected, retracted]);
  expect(forgotten()).toEqual(['tea of ann', 'trip of ann']);
  heard([film, photos, corrected, retracted, say('ben', 'thanks')]);
  expect(forget).toHaveBeenCalledTimes(2);
});

test.each<[string, readonly Partial<ChatMessage>[], readonly string[]]>([
  [
    'a file that a correction has added goes with its message',
    [files('tea', 'trip'), { retracts: 'photos' }],
    ['tea', 'trip'],
  ],
  ['a file that was taken out and put back stays', [files(), files('tea')], []],
])('%s', (_, changes, gone) => {
  const forget = vi.fn<KeptFiles['forget']>(async () => {});
  const later = changes.map((change, index) =>
    say('ann', `change ${index}`, 'retracts' in change ? change : { replaces: 'photos', ...change }),
  );
  const photos = say('ann', 'photos', files('tea'));
  forgetRetracted({ forget })([photos, ...later]);
  expect([...new Set(forget.mock.calls.map(([hash]) => hash))]).toEqual(gone);
});

test('a file that its sender has sent twice stays until both messages are taken back, whatever another member calls theirs', () => {
  const forget = vi.fn<KeptFiles['forget']>(async () => {});
  const heard = forgetRetracted({ forget });
  const sent = [say('ann', 'photo', files('tea')), say('ann', 'again', files('tea')), say('ben', 'bens')];
  const first = [...sent, say('ann', 'one', { retracts: 'photo' }), say('ben', 'other', { retracts: 'bens' })];
  heard(first);
  expect(forget).not.toHaveBeenCalled();
  heard([...first, say('ann', 'other', { retracts: 'again' })]);
  expect(forget).toHaveBeenCalledWith('tea', 'ann');
});
