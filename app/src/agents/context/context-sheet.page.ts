import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../../web/styles/tokens.css';
import '../../../../web/styles/base.css';
import '../../../../web/styles/components.css';
import '../../../../web/styles/agents.css';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createLargeRecordStore } from '../../../../lib/storage/large-records.ts';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import { lock } from '../../account/account-fixture.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { openContextSheet } from './context-sheet.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

const ROBIN = 'b'.repeat(64);

/** A room in which Ann is signed in, on a device that keeps what she writes. */
function openRoom(largeRecords = createLargeRecordStore(`context-${Math.random()}`)) {
  const signer = createLocalSignerFromNsec('1'.repeat(64));
  const { pubkey } = signer;
  const account = { current: { pubkey, method: 'nsec', signer } };
  const people = [
    { participant: pubkey, name: 'Ann', agent: false },
    { participant: ROBIN, name: 'Robin', agent: false },
  ];
  const session = {
    roomId: 'a'.repeat(64),
    participant: pubkey,
    participants: () => people,
    chat: { messages: () => [] },
  };
  const room = { page: { window, clock: systemClock, largeRecords, lock }, person: { account }, session };
  return { room: Object.assign(createLife(), room) as unknown as OpenRoom, account, largeRecords };
}

const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }));
const write = (label: string, text: string) => userEvent.fill(page.getByLabelText(label, { exact: true }), text);
const status = () => document.querySelector('#contextStatus')?.textContent;

async function create(title: string) {
  await press('Create collection');
  await write('Collection name', title);
  await press('Create collection');
}

test('a text that a member writes for their agents is there again, with the list of agents that may read it', async () => {
  const { room } = openRoom();
  openContextSheet(room, null);
  await create('The hall on Saturday');
  await expect.poll(status).toBe('Collection created on this device.');
  await press('New record');
  await write('Record', 'The piano stays where it is');
  await write('Source or evidence reference', 'Minutes of 5 December');
  await press('Save record');
  await expect.element(page.getByText('The piano stays where it is')).toBeVisible();
  await press('Grant access…');
  await write('Recipient public key (choose a room member or enter 64 hex characters)', ROBIN);
  await press('Grant access and rotate key');
  await expect.element(page.getByRole('button', { name: 'Remove access for future updates: Robin' })).toBeVisible();
  await press('Upload and download access file');
  await expect.poll(status).toMatch('File uploads are off on this device.');

  await press('Close');
  openContextSheet(room, null);
  await expect.element(page.getByText('The piano stays where it is')).toBeVisible();
  await press('Remove access for future updates: Robin');
  await expect.poll(status).toMatch('Access removed and key rotated.');
});

test('the person is asked once whether a collection may go to the server that the program offers', async () => {
  const fetch = vi.spyOn(window, 'fetch').mockRejectedValue(new Error('The server is away.'));
  const mayUse = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true);
  openContextSheet(openRoom().room, { origin: 'https://files.example', mayUse });
  await create('The hall on Saturday');
  await press('Upload and download access file');
  await expect.poll(status).toMatch('until you have said where files may go');
  expect(fetch).not.toHaveBeenCalled();
  await press('Upload and download access file');
  await expect.poll(() => String(fetch.mock.calls[0]?.[0])).toMatch('https://files.example/');
});

test('two windows do not overwrite each other, and what was typed stays', async () => {
  const { room, largeRecords } = openRoom();
  openContextSheet(room, null);
  await expect.element(page.getByText('No collections here yet.')).toBeVisible();
  await largeRecords.of('context', room.session.participant).write(new Map([['collections', 'another']]));
  await create('Garden');
  await expect.poll(status).toMatch('Context changed in another tab.');
  await expect.element(page.getByLabelText('Collection name')).toHaveValue('Garden');
});

test('without a signer that seals, nothing is offered', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { room, account } = openRoom();
  Object.assign(account, { current: null });
  openContextSheet(room, null);
  await expect.poll(status).toMatch('Context needs a signing identity');
  expect(document.querySelector('#contextFields')).toBeNull();
});
