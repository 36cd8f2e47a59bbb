import { render } from 'preact';
import { expect, test } from 'vitest';
import { utf8 } from '../../../lib/crypto/bytes.ts';
import type { RoomView } from '../../../lib/mls/rooms/read.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { GroupsModel } from './groups-model.ts';
import { RoomPage } from './room-page.tsx';

const [BEN, STRANGER, GONE] = ['b', 'c', 'd'].map((digit) => digit.repeat(64)) as [string, string, string];

test('people have the names by which the person knows them, and whatever they write is text', () => {
  const members = [BEN, STRANGER].map((identity) => ({
    leafId: identity,
    identity,
    device: identity,
    homeBox: BEN,
    bindingExpiresAt: 1,
    own: false,
    pending: false,
  }));
  const history = [BEN, STRANGER, GONE].map((leaf) => ({
    id: leaf,
    leaf,
    direction: 'received' as const,
    epoch: 1n,
    body: utf8('<b>hello</b>'),
  }));
  const room: Partial<RoomView> = { session: BEN, phase: { type: 'Active' }, members, history, adminRoles: null };
  const model: Partial<GroupsModel> = { isBusy: false, rooms: [], routes: [] };
  const known = { nameOf: (pubkey: string) => (pubkey === BEN ? '<i>Ben</i>' : null) };
  render(<RoomPage model={model as GroupsModel} room={room as RoomView} known={known} />, document.body);

  const said = [...document.querySelectorAll('[aria-label="Messages"] li')].map((each) =>
    [...each.children].map(({ textContent }) => textContent),
  );
  expect(said).toEqual([
    ['<b>hello</b>', '<i>Ben</i>'],
    ['<b>hello</b>', shortNpub(STRANGER)],
    ['<b>hello</b>', 'Device dddddddddddd…'],
  ]);
  const [ben, stranger] = [...document.querySelectorAll('[aria-label="Members"] li')].map((each) => each.textContent);
  expect(ben).toBe(`<i>Ben</i>${shortNpub(BEN)} · Device bbbbbbbbbbbb…`);
  expect(stranger).toBe(`${shortNpub(STRANGER)}Device cccccccccccc…`);
});
