import { ringOfPictures } from '../people/host.ts';
import type { PictureRing } from '../pictures/people-pictures.ts';
import { laterPage } from '../settings/later-page.tsx';

/** Around the pictures of those who have sent something to this program's makers. */
export const ringOfDonors = ringOfPictures.by(({ clock, network, relays, zaps }) => {
  if (!zaps) return undefined;
  let ring: Promise<PictureRing> | null = null;
  const needs = { ...zaps, clock, load: network.fetch, openPool: () => relays.pool('default') };
  return laterPage(() => {
    ring ??= import('./donor-ring.tsx').then(({ createDonorRing }) => createDonorRing(needs));
    return ring;
  });
});
