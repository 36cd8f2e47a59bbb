const files: Readonly<Record<string, string>> = import.meta.glob('./hub/*', {
  // a picture inside the code would be loaded by everybody
  query: '?no-inline',
  import: 'default',
  eager: true,
});

const WIDTHS = [64, 128, 256, 384];

/** All others share the picture of people in a ring. */
const PICTURES: Readonly<Record<string, string>> = {
  ':hub_hello:': 'hello',
  ':hub_talk:': 'talk',
  ':hub_meet:': 'meet',
};

/** Tell apart what has the same picture. */
const BADGES: Readonly<Record<string, string>> = { ':hub_coffee:': '☕', ':hub_idea:': '💡' };

export type CommunityPicture = { readonly webp: string; readonly png: string; readonly badge: string | undefined };

export function communityPicture(shortcode: string): CommunityPicture {
  const stem = `./hub/hub-${PICTURES[shortcode] ?? 'ring'}`;
  return {
    webp: WIDTHS.map((width) => `${files[`${stem}-${width}.webp`]} ${width}w`).join(', '),
    png: files[`${stem}.png`] as string,
    badge: BADGES[shortcode],
  };
}
