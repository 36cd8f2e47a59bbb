const WINDOW = /^window:\d+:/;

type Captured = { readonly displaySurface?: string | undefined; readonly deviceId?: string | undefined };

/** Whether the page would film its own picture of what it films. A whole screen has it in sight, sooner or later. */
export function wouldMirrorItself({ displaySurface, deviceId = '' }: Captured, ownWindows: readonly string[]): boolean {
  if (displaySurface === 'browser') return false;
  // the last number is the engine's own
  const [window] = ((displaySurface ?? 'window') === 'window' && WINDOW.exec(deviceId)) || [];
  return !window || ownWindows.some((own) => own.startsWith(window));
}
