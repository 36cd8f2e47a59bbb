import type { System } from '../shell.ts';
import { type Bus, connectSessionBus, type Remote } from './bus.ts';
import { DESKTOP_ENTRY } from './desktop-entry.ts';

export const NOTICES: Remote = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};

type ShowNotice = NonNullable<System['notify']>;
type Service = { readonly bus: Bus; readonly abilities: readonly unknown[] };

/** The desktop takes a notice away in its own time. */
const USUAL_TIME = -1;
const MARKUP: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

/** Shows notices under the program's own name. The engine would name itself and the page's address. */
export function createNotices(icon: string, connect = connectSessionBus): ShowNotice {
  const shown = new Map<unknown, Parameters<ShowNotice>[1]>();
  let service: Promise<Service | null> | undefined;

  async function find(): Promise<Service | null> {
    const bus = await connect();
    if (!bus) return null;
    try {
      const [abilities] = await bus.call(NOTICES, 'GetCapabilities');
      await bus.listen(NOTICES, 'ActionInvoked', (id) => shown.get(id)?.('click'));
      await bus.listen(NOTICES, 'NotificationClosed', (id) => {
        shown.get(id)?.('close');
        shown.delete(id);
      });
      return { bus, abilities: Array.isArray(abilities) ? abilities : [] };
    } catch {
      bus.close(); // no program shows notices there
      return null;
    }
  }

  return async ({ title, body, silent }, tell) => {
    service ??= find();
    const found = await service;
    if (!found) {
      service = undefined;
      return null;
    }
    const { bus, abilities } = found;
    const text = abilities.includes('body-markup') ? body.replace(/[&<>]/g, (sign) => MARKUP[sign] ?? sign) : body;
    const actions = abilities.includes('actions') ? ['default', 'Open'] : [];
    const hints = {
      'desktop-entry': bus.variant('s', DESKTOP_ENTRY.replace('.desktop', '')),
      'suppress-sound': bus.variant('b', silent),
    };
    const notice = ['Quendle', 0, icon, title, text, actions, hints, USUAL_TIME];
    // the program that shows notices may have ended meanwhile
    const answer = await bus.call(NOTICES, 'Notify', 'susssasa{sv}i', ...notice).catch(() => null);
    if (!answer) return null;
    const [id] = answer;
    shown.set(id, tell);
    tell('show');
    return () => void bus.call(NOTICES, 'CloseNotification', 'u', id).catch(() => {}); // it may have closed already
  };
}
