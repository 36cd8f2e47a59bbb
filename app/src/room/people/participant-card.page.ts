import { npubEncode } from 'nostr-tools/nip19';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { GREY_DOT } from '../../../../lib/chat/logo-image-fixture.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createPersonVolumes } from '../../calls/received/person-volume.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createParticipantPhotos } from '../../pictures/participant-photos.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { openParticipantCard } from './participant-card.tsx';
import { createRoomPhotos } from './room-photos.ts';

/**
 * Keys of 64 hex digits, which is the length that `npubEncode` turns into a valid npub.
 */
const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];

test('a participant’s card gives their key, and a place for a photo of them, until the room closes', async () => {
  const session = { participant: ANN, profileOf: () => null, onChange: () => () => {} };
  // The life supplies closing and its listeners; the cast covers for the rest of a room, which the
  // card does not touch here.
  const room = { ...createLife(), session, page: { window } } as unknown as OpenRoom;
  const photos = createRoomPhotos(session, createParticipantPhotos(personInMemory()));
  // Set before the card opens, so that its first drawing has a picture and the later removal has
  // something to take away.
  photos.set(BEN, GREY_DOT);
  const heard = vi.fn();
  const volumes = createPersonVolumes(personInMemory(), heard);
  const checks = { chipOf: () => null, onChange: () => () => {} };
  const needs = { photos, checks, volumesFor: () => volumes, cardOf: () => null, messagePrivately: () => null };
  const addressOf = () => 'ben@example.com';
  const offers = { ...needs, addressOf, messageQuietly: () => null, inviteToRoom: () => null };
  openParticipantCard(room, offers, { participant: BEN, name: 'Ben' });
  const card = page.getByRole('dialog', { name: 'Participant details' });
  await expect.element(card.getByRole('heading', { name: 'Ben' })).toBeVisible();
  await expect.element(card.getByText('Room participant')).toBeVisible();
  await expect.element(card.getByLabelText('npub', { exact: true })).toHaveValue(npubEncode(BEN));
  await card.getByRole('button', { name: 'Copy npub' }).click();
  await expect.element(card.getByRole('button', { name: 'Copied npub' })).toBeVisible();

  await expect.element(card.getByLabelText('NIP-05')).toHaveValue('ben@example.com');
  await expect.element(card.getByRole('button', { name: 'Copy NIP-05' })).toBeVisible();

  const volume = card.getByRole('slider', { name: 'Volume for Ben' });
  // The slider counts in percent and the store in factors: 105 becomes 1.05, and the listener
  // hears of it once.
  await volume.fill('105');
  await expect.element(card.getByText('105%')).toBeVisible();
  expect([volumes.of(BEN), heard.mock.calls.length]).toEqual([1.05, 1]);

  // Looks the element up anew at each call, because a redraw may add or remove it.
  const picture = () => document.querySelector('#participantCard .avatar-picture');
  expect(picture()).not.toBeNull();
  await card.getByRole('button', { name: 'Set photo on this device' }).click();
  await page.getByRole('button', { name: 'Remove photo' }).click();
  await expect.poll(() => [photos.of(BEN), picture()]).toEqual([null, null]);

  await card.getByRole('button', { name: 'Set photo on this device' }).click();
  await expect.element(page.getByRole('heading', { name: 'Photo for Ben' })).toBeVisible();
  // The editor is still open over the card. It lives as long as the sheet, and the sheet as long
  // as the room, so closing the room has to take both dialogs away.
  await room.close();
  expect(document.querySelectorAll('dialog')).toHaveLength(0);
});
