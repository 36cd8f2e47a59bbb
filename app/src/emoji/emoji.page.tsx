/*
 * Renders `EmojiText` into a real page with the real stylesheet, and checks how the text and the
 * picture above it take turns. It also checks which shortcodes become pictures.
 */
import { render } from 'preact';
import { expect, test } from 'vitest';
import '../../../web/styles/emoji.css';
import { EmojiText } from './emoji-in-text.tsx';

/** The server of these tests has none of the pictures. */
function show(text: string) {
  const words = document.createElement('p');
  document.body.replaceChildren(words);
  render(<EmojiText text={text} />, words);
  return { words, emoji: [...words.querySelectorAll<HTMLElement>('[role="img"]')] };
}

test('an emoji is its text until a picture covers it', () => {
  const { words, emoji } = show('go 👍!');
  const [thumb] = emoji as [HTMLElement];
  const colour = () => getComputedStyle(thumb).color;
  expect(colour()).toBe('rgb(0, 0, 0)');
  // No picture can load here, so the event is sent by hand. Its handler adds the class `loaded` to
  // the image.
  thumb.querySelector('img')?.dispatchEvent(new Event('load'));
  expect(colour()).toBe('rgba(0, 0, 0, 0)');
  expect([words.textContent, thumb.ariaLabel]).toEqual(['go 👍!', 'Thumbs up']);
});

test('where neither of its files can be had, the text stays', async () => {
  const [thumb] = show('👍').emoji as [HTMLElement];
  // It takes two failures: the first drops `srcset` and leaves the PNG, the second renders
  // nothing.
  await expect.poll(() => thumb.querySelector('img')).toBeNull();
  expect([thumb.textContent, getComputedStyle(thumb).color]).toEqual(['👍', 'rgb(0, 0, 0)']);
});

test('shortcodes are pictures with a name, and any other word between colons stays', () => {
  const { words, emoji } = show('a :qd_laugh::hub_talk: :hub_coffee: :hub_nobody: :QD_LAUGH:');
  expect(emoji.map((each) => each.ariaLabel)).toEqual([
    'laugh laughter lol funny tears',
    'Hub talking',
    'Hub having coffee',
    'Coffee',
  ]);
  // The first two shortcodes leave no text, so the spaces around them meet. The cup is the badge
  // inside the coffee picture.
  expect(words.textContent).toBe('a  ☕ :hub_nobody: :QD_LAUGH:');
});
