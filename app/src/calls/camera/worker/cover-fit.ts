import type { Size } from '../canvas-probe.ts';

/** Where a picture stands that covers all of the place, in its own proportions: what is too much lies outside. */
export function coverFit(picture: Size, place: Size) {
  if (!(picture.width > 0 && picture.height > 0)) return { dx: 0, dy: 0, dw: place.width, dh: place.height };
  const scale = Math.max(place.width / picture.width, place.height / picture.height);
  const [dw, dh] = [picture.width * scale, picture.height * scale];
  return { dx: (place.width - dw) / 2, dy: (place.height - dh) / 2, dw, dh };
}
