const WINDOW = /^window:\d+:\d+$/;

type Captured = { readonly displaySurface?: string | undefined; readonly deviceId?: string | undefined };

/** Whether the page would film its own picture of what it films. A whole screen has it in sight, sooner or later. */
export function wouldMirrorItself({ displaySurface, deviceId = '' }: Captured, ownWindows: readonly string[]): boolean {
  if (displaySurface === 'browser') return false;
  const isWindow = (displaySurface ?? 'window') === 'window' && WINDOW.test(deviceId);
  return !isWindow || ownWindows.includes(deviceId);
}
