import type { ShareAreaMode } from '../../lib/desktop-bridge.ts';

type Environment = Readonly<Record<string, string | undefined>>;
type Surroundings = { readonly platform: string; readonly env: Environment; readonly packaged: boolean };

/**
 * How a part of the screen is shared: with a frame that floats over it, or drawn on a picture of it. Null: not at all.
 * A run from source may force either.
 */
export function shareAreaMode({ platform, env, packaged }: Surroundings): ShareAreaMode | null {
  const forced = env.QUENDLE_DESKTOP_AREA_MODE;
  if (!packaged && (forced === 'frame' || forced === 'preview')) return forced;
  if (platform === 'darwin' || platform === 'win32') return 'frame';
  if (platform !== 'linux') return null;
  // Wayland lets no program place its own windows
  return linuxDisplayBackend(env) === 'wayland' ? 'preview' : 'frame';
}

export function linuxDisplayBackend(env: Environment): 'wayland' | 'x11' {
  const session = env.XDG_SESSION_TYPE?.toLowerCase();
  if (session === 'wayland' || session === 'x11') return session;
  return env.WAYLAND_DISPLAY && !env.DISPLAY ? 'wayland' : 'x11';
}
