/*
 * Hands one answer to `handleCallback` with three different openers, and checks where it is posted
 * and that the window closes only after posting.
 */
import { expect, test, vi } from 'vitest';
import { handleCallback, type PopupWindow } from './popup-callback.ts';

const ORIGIN = 'https://app.example';
const SIGNER = 'https://signer.example';

/** Another page does not let its address be read. */
const closed = {
  get location(): Location {
    throw new DOMException('Blocked a frame', 'SecurityError');
  },
};

test('a signer’s answer goes to the page that opened the window, also when the signer’s own page led here', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // An opener of our own origin wins over the referrer, an unreadable one leaves the choice to the
  // referrer, and with neither nothing is posted.
  for (const [opener, referrer, target] of [
    [{ location: { origin: ORIGIN } }, `${SIGNER}/?auth=1`, ORIGIN],
    [closed, `${SIGNER}/?auth=1`, SIGNER],
    [closed, '', null],
  ] as const) {
    const postMessage = vi.fn();
    const close = vi.fn();
    // The descriptors are copied because a spread would read `location` and throw right here. Of
    // the repeated `pubkey` the last one, `cd`, is kept.
    const popup = {
      location: { origin: ORIGIN, search: '?pubkey=ab&pubkey=cd' },
      document: { referrer },
      opener: Object.defineProperties({ postMessage }, Object.getOwnPropertyDescriptors(opener)),
      close,
    } as unknown as PopupWindow;
    const posted = target !== null;
    expect(handleCallback(popup)).toEqual({ params: { pubkey: 'cd' }, isPopup: true, posted });
    const message = { type: 'obrin-login-callback', params: { pubkey: 'cd' } };
    expect(postMessage.mock.calls).toEqual(posted ? [[message, target]] : []);
    expect(close).toHaveBeenCalledTimes(posted ? 1 : 0);
  }
});
