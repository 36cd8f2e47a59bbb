import { expect, test } from 'vitest';
import { type Visitor, type WayIn, wayIn } from './way-in.ts';

const nobody: Visitor = {
  signedIn: false,
  remembered: false,
  hasPass: false,
  pairingRanOut: false,
  extension: false,
  byNameAlone: false,
};

test.each<[string, Partial<Visitor>, WayIn]>([
  ['nobody known', {}, 'name'],
  ['signed in', { signedIn: true, remembered: true }, 'signedIn'],
  ['known, with a pass of this device', { remembered: true, hasPass: true }, 'signedIn'],
  ['known, without a pass', { remembered: true, extension: true }, 'reconnect'],
  ['there for somebody whose key is elsewhere', { pairingRanOut: true }, 'otherDevice'],
  ['a signer in the browser', { extension: true }, 'extension'],
  ['a name preferred to the account', { signedIn: true, remembered: true, extension: true, byNameAlone: true }, 'name'],
])('%s', (_, known, way) => expect(wayIn({ ...nobody, ...known })).toBe(way));
