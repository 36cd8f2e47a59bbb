import { beforeEach, expect, test, vi } from 'vitest';
import { createPeople } from '../join/people-fixture.ts';
import { listApprovedDevices } from './own-devices.ts';
import { revokePersonDevice } from './revocations.ts';
import { listUntoldBoards } from './send-revocations.ts';

// there are no other threads here
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

test('a person finds their other devices, also one that has only just written, and revokes one for all boards', async () => {
  const people = createPeople();
  const [ann, laptop] = [await people.addPerson(), await people.addPerson()];
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  const phone = await people.addPerson(laptop);
  for (const device of [laptop, phone]) await device.join(link);
  const [atLaptop, atPhone] = [await laptop.serve(boardId), await phone.serve(boardId)];
  await people.until(() => atPhone.cards().length === 3);
  await atPhone.addCard('By phone');
  await people.until(() => atLaptop.cards().includes('By phone'));

  const { database, person, clock } = laptop.needs();
  const list = () => listApprovedDevices(database, person.pubkey);
  const [own, other] = [atLaptop.session, atPhone.session].map(({ device }) => device);
  const found = await list();
  expect(found).toMatchObject([
    { device: own, label: 'This device', isThis: true, isRevoked: false },
    { device: other, label: `Device ${other?.slice(0, 8)}`, isThis: false, isRevoked: false },
  ]);
  // a name that is true on its own screen alone names no other device
  const named = async (label: string) =>
    (await listApprovedDevices(database, person.pubkey, [{ device: other ?? '', label }])).map((each) => each.label);
  expect(await named('This device')).toEqual(found.map(({ label }) => label));
  expect(await named('Phone')).toEqual(['This device', 'Phone']);
  // the laptop has not yet told what it has of the board
  await laptop.rows(boardId, async (rows) => {
    for (const { eventId, ...row } of await rows.all('signed')) {
      if (row.origin === 'remote' && row.status === 'note') await rows.delete('signed', eventId);
    }
    await rows.device.deleteStartingWith(`note-pairs:${boardId}:`);
  });
  expect(await list()).toEqual(found);

  const credential = found[1]?.credential;
  if (!credential) throw new Error('The phone is not known.');
  await laptop.run((attempt) => revokePersonDevice(attempt, { database, person, clock }, credential));
  expect((await list()).map(({ isRevoked }) => isRevoked)).toEqual([false, true]);
  const untold = () => listUntoldBoards(database, { person: person.pubkey, device: own ?? '' });
  expect(await untold()).toEqual([boardId]);
  atLaptop.served?.wake();
  await people.until(async () => (await untold()).length === 0);
});
