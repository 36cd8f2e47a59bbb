import { logFailure } from '../../log-failure.ts';
import { type Bus, connectSessionBus } from './bus.ts';
import { DESKTOP_ENTRY } from './desktop-entry.ts';

const PATH = '/invalid/quendle/launcher';

/**
 * Shows a number on the program's icon in docks that know how. They forget it when its sender leaves the bus, so the
 * connection stays open until the number is 0 again.
 */
export function createLauncherBadge(connect = connectSessionBus) {
  let bus: Promise<Bus | null> | undefined;

  const show = async (count: number) => {
    if (count === 0 && !bus) return;
    bus ??= connect();
    const current = bus;
    if (count === 0) bus = undefined;
    const connected = await current;
    if (!connected) return;
    const { announce, variant, close } = connected;
    const entry = { count: variant('x', BigInt(count)), 'count-visible': variant('b', count > 0) };
    announce(PATH, 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', `application://${DESKTOP_ENTRY}`, entry);
    if (count === 0) close();
  };

  return (count: number): void => {
    show(count).catch((error) => logFailure('The badge was not shown', error));
  };
}
