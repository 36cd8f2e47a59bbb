import { expect, test } from 'vitest';
import { avoidCollisions, collidingExtensions } from './header-extensions.ts';

const LEVEL = 'urn:ietf:params:rtp-hdrext:ssrc-audio-level';
const TURNED = 'urn:3gpp:video-orientation';

/** An offer with an existing section for sound, and a new one for a picture. */
const offer = (ofSound: string, ofPicture: string) =>
  [
    'v=0',
    'a=group:BUNDLE 0 1',
    'm=audio 9 UDP/TLS/RTP/SAVPF 111',
    'a=mid:0',
    `a=extmap:3 ${ofSound}`,
    'm=video 9 UDP/TLS/RTP/SAVPF 96',
    'a=mid:1',
    `a=extmap:3/sendrecv ${ofPicture}`,
  ].join('\r\n');

test('a number must have the same meaning on a whole connection', () => {
  const found = (sdp: string, ...standing: string[]) => [
    ...(collidingExtensions(sdp, new Set(standing)).get('video') ?? []),
  ];
  expect(found(offer(LEVEL, TURNED), '0')).toEqual([TURNED]);
  expect(found(offer(LEVEL, TURNED), '0', '1')).toEqual([]);
  expect(found(offer(TURNED, TURNED), '0')).toEqual([]);
  expect(found(offer(LEVEL, 'urn:other'), '0')).toEqual([]);
});

test('only conflicting extensions are left out of a new section', async () => {
  const connection = new RTCPeerConnection();
  connection.addTransceiver('audio');
  await connection.setLocalDescription();
  const place = connection.addTransceiver('video');
  // the other engine has used the number of the picture's rotation for something else
  const createOffer = connection.createOffer.bind(connection);
  const offered = async () => (await createOffer()).sdp ?? '';
  const id = /extmap:(\d+) urn:3gpp:video-orientation/.exec(await offered())?.[1];
  Object.assign(connection, {
    async createOffer() {
      const sdp = (await offered()).replace(/^a=mid:0$/m, `a=mid:0\r\na=extmap:${id} ${LEVEL}`);
      return { type: 'offer', sdp };
    },
  });
  await avoidCollisions(connection);
  const sdp = await offered();
  expect([sdp.includes(TURNED), sdp.includes('urn:ietf:params:rtp-hdrext:toffset')]).toEqual([false, true]);
  expect(place.mid).toBeNull();
  connection.close();
});
