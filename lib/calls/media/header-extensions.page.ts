/*
 * Tests that one extmap number never stands for two extensions on a connection, first on short
 * handwritten SDP, then with real peer connections, which need a browser. The second test replays
 * the order of events in which a collision arises and checks that the next offer is free of it.
 */
import { expect, onTestFinished, test } from 'vitest';
import { avoidCollisions, collidingExtensions } from './header-extensions.ts';

const LEVEL = 'urn:ietf:params:rtp-hdrext:ssrc-audio-level';
const TURNED = 'urn:3gpp:video-orientation';
const TRANSPORT = 'http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01';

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
  // Section 0 stands already and uses number 3 for the audio level, so the new picture section may
  // not use 3 for orientation. Once both sections stand, nothing is reported.
  expect(found(offer(LEVEL, TURNED), '0')).toEqual([TURNED]);
  expect(found(offer(LEVEL, TURNED), '0', '1')).toEqual([]);
  expect(found(offer(TURNED, TURNED), '0')).toEqual([]);
  // an engine may give one number to two extensions of a section
  const twice = offer(LEVEL, `${TURNED}\r\na=extmap:3 ${LEVEL}`);
  // LEVEL has number 3 in both sections and agrees, so only TURNED is reported.
  expect(found(twice, '0')).toEqual([TURNED]);
});

const MID = 'urn:ietf:params:rtp-hdrext:sdes:mid';
/** The extensions of sound, in the order in which each engine numbers them. */
const NUMBERED = {
  Chromium: [LEVEL, 'http://www.webrtc.org/experiments/rtp-hdrext/abs-send-time', TRANSPORT, MID],
  Firefox: [LEVEL, 'urn:ietf:params:rtp-hdrext:csrc-audio-level', MID],
};

test.each(Object.entries(NUMBERED))(
  'a picture whose offer gave way to sound from %s can be offered again, without the extensions that collide',
  async (_engine, extensions) => {
    const [own, other] = [new RTCPeerConnection(), new RTCPeerConnection()];
    onTestFinished(() => [own, other].forEach((each) => void each.close()));
    own.addTransceiver('video');
    // The picture is offered first, so that own has an open offer when the other one arrives.
    await own.setLocalDescription();
    other.addTransceiver('audio');
    const { sdp = '' } = await other.createOffer();
    const lines = extensions.map((uri, index) => `a=extmap:${index + 1} ${uri}\r\n`);
    // Takes out the engine's own extmap lines and puts the numbered list after the mid line, so
    // any browser can play either engine's part.
    const numbered = sdp.replace(/^a=extmap:.*\r\n/gm, '').replace(/^a=mid:.*\r\n/m, (mid) => mid + lines.join(''));
    // Applying this offer rolls own's offer back, and the next call without an argument then makes
    // the answer.
    await own.setRemoteDescription({ type: 'offer', sdp: numbered });
    await own.setLocalDescription();

    // Has to come before the next setLocalDescription, which writes the new offer.
    await avoidCollisions(own);
    await own.setLocalDescription();
    const picture = own.localDescription?.sdp.split('m=video')[1];
    // MID must survive, which shows that only colliding extensions are dropped and not all of
    // them.
    expect([TURNED, MID].map((uri) => picture?.includes(uri))).toEqual([false, true]);
  },
);
