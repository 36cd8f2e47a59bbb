/*
 * Checks that a network's inner address is blanked in single candidates and in a whole SDP, and
 * that malformed candidates are refused.
 */
import { expect, test } from 'vitest';
import { sanitiseCandidate, sanitiseSdpCandidates } from './candidate-privacy.ts';

const REFLEXIVE = 'candidate:1 1 udp 1677729535 203.0.113.7 46154 typ srflx raddr 10.0.0.5 rport 46154 generation 0';
const HOST = 'candidate:2 1 udp 2122260223 10.0.0.5 46154 typ host';

test('the address in the person’s own network is removed when others see another one', () => {
  const hidden = REFLEXIVE.replace('raddr 10.0.0.5 rport 46154', 'raddr 0.0.0.0 rport 0');
  expect(sanitiseCandidate(REFLEXIVE)).toEqual({ line: hidden, address: '203.0.113.7' });
  expect(sanitiseCandidate(HOST)?.line).toBe(HOST);
  // The trailing space makes an empty field, and a final raddr has no value to replace.
  for (const line of [
    `${REFLEXIVE} `,
    `${HOST} raddr`,
    HOST.replace('host', 'home'),
    HOST.replace('1 udp', 'x udp'),
    '',
  ])
    expect(sanitiseCandidate(line), line).toBeNull();

  const sdp = ['c=IN IP4 10.0.0.5', `a=${REFLEXIVE}`, 'a=rtcp:9 IN IP4 203.0.113.7', 'a=candidate:bad', ''];
  expect(sanitiseSdpCandidates(sdp.join('\r\n')).split('\r\n')).toEqual([
    'c=IN IP4 0.0.0.0',
    `a=${hidden}`,
    'a=rtcp:9 IN IP4 203.0.113.7',
    '',
  ]);
});
