/*
 * Checks the colours of the style sheets by reading the CSS as text, without a browser.
 * `coloursOf` turns a sheet into pairs of light and dark; `luminance` and `contrast` measure those
 * pairs against the least ratio for each use. The remaining tests hold separate sheets to the same
 * values and keep literal colours out of the sheets beside `tokens.css`.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';

const read = (path: string) => readFileSync(new URL(path, import.meta.url), 'utf8');

type Colours = ReadonlyMap<string, readonly [light: string, dark: string]>;

/** The colours that a style sheet names, each for light and dark. */
function coloursOf(css: string): Colours {
  // Takes only six-digit colours, alone or as a `light-dark` pair; a declaration in another form
  // is left out of the map. A lone colour fills both places of the pair.
  const pairs = css.matchAll(/--([\w-]+): (?:light-dark\((#\w{6}), (#\w{6})\)|(#\w{6}));/g);
  return new Map(
    Array.from(pairs, ([, name = '', light = '', dark = '', both]) => [name, [both ?? light, both ?? dark]]),
  );
}

/** From 0 for black to 1 for white, as WCAG 2 has it. */
function luminance(colour: string): number {
  // An empty string gives NaN here, and so does the contrast made from it.
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(colour.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/**
 * Sorting makes the order of the arguments irrelevant. The result goes from 1 for equal colours to
 * 1.05 / 0.05 = 21 for black and white.
 */
function contrast(one: string, other: string): number {
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

const tokens = coloursOf(read('tokens.css'));
const SURFACES = ['sunken', 'surface', 'bg', 'raised', 'hover', 'accent-soft', 'theirs'];
const PAPERS = ['yellow', 'pink', 'orange', 'green', 'blue', 'purple'].map((colour) => `paper-${colour}`);

describe('colours', () => {
  test.each([
    { on: [...SURFACES, 'fill', 'fill-strong', 'mark'], least: 4.5, front: ['text'] },
    { on: SURFACES, least: 4.5, front: ['muted', 'accent'] },
    { on: ['surface', 'bg', 'raised', 'fill', 'hover'], least: 4.5, front: ['danger'] },
    { on: ['surface', 'bg', 'raised'], least: 4.5, front: ['warn', 'ok'] },
    { on: ['accent', 'accent-strong'], least: 4.5, front: ['on-accent'] },
    { on: ['danger'], least: 4.5, front: ['on-danger'] },
    { on: ['stage', 'tile'], least: 4.5, front: ['on-stage'] },
    { on: PAPERS, least: 4.5, front: ['on-paper', 'muted-on-paper', 'danger-on-paper'] },
    { on: ['surface', 'bg', 'raised'], least: 3, front: ['edge'] },
  ])('$front can be made out on $on', ({ front, on, least }) => {
    const tooWeak = front.flatMap((text) =>
      on.flatMap((ground) =>
        [0, 1].flatMap((theme) => {
          // A name missing from the tokens ends as NaN, which fails the comparison and is reported
          // like a weak pair, so a renamed token cannot slip through.
          const ratio = contrast(tokens.get(text)?.[theme] ?? '', tokens.get(ground)?.[theme] ?? '');
          return ratio >= least ? [] : `${text} on ${ground}, ${theme ? 'dark' : 'light'}: ${ratio.toFixed(2)}`;
        }),
      ),
    );
    expect(tooWeak).toEqual([]);
  });

  test.each([
    '../../desktop/src/shell/chromium/page/layer.css',
    '../../desktop/src/attachment-viewer/attachment-frame.css',
  ])('%s, which the styles of the pages do not reach, has their colours', (file) => {
    const colours = coloursOf(read(file));
    // Without this, a sheet in which the pattern finds nothing would pass, as the loop would have
    // nothing to compare.
    expect(colours.size).toBeGreaterThan(2);
    for (const [name, colour] of colours) expect([name, colour]).toEqual([name, tokens.get(name)]);
  });

  test('no other style sheet of the pages names one', () => {
    const others = readdirSync(new URL('.', import.meta.url)).filter((file) => /(?<!tokens)\.css$/.test(file));
    expect(others.filter((file) => /: [^;]*(#[\da-f]{3,8}\b|(rgb|hsl|oklch)\()/i.test(read(file)))).toEqual([]);
  });
});
