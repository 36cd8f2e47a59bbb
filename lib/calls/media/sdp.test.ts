/*
 * Checks that feedback lines stay only for codecs that their own section offers.
 */
import { expect, test } from 'vitest';
import { withoutStrayFeedback } from './sdp.ts';

test('a description names no feedback for codecs that its section does not offer', () => {
  const sdp = (...feedback: readonly string[]) =>
    ['v=0', 'm=audio 9 RTP 109', 'a=rtcp-fb:109 nack', 'm=video 9 RTP 120 124', ...feedback, 'a=mid:1', ''].join(
      '\r\n',
    );
  const kept = ['a=rtcp-fb:* ccm fir', 'a=rtcp-fb:120 nack pli'];
  // 109 is offered by the audio section alone, so its line under video goes too.
  expect(withoutStrayFeedback(sdp(...kept, 'a=rtcp-fb:121 nack', 'a=rtcp-fb:109 nack'))).toBe(sdp(...kept));
});
