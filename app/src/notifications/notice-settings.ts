/*
 * Keeps this device's yes-or-no choices about notices as the texts "true" and "false" in the
 * store, with a default in `ROWS` for each.
 */
import type { DeviceStore } from '../records/stores.ts';

/** What this device does when there is news. */
export type NoticeSetting = 'notify' | 'showText' | 'sound';

type Row = { readonly name: string; readonly otherwise: boolean; readonly earlier?: string };

const ROWS: Readonly<Record<NoticeSetting, Row>> = {
  notify: { name: 'quendle.notifications.enabled', otherwise: true },
  showText: { name: 'quendle.notifications.showText', otherwise: false },
  sound: { name: 'quendle.zen-bell', otherwise: true, earlier: 'quendle.desktop-bell' },
};

export function isNoticeSettingOn(store: DeviceStore, setting: NoticeSetting): boolean {
  const { name, otherwise, earlier } = ROWS[setting];
  // The earlier name counts only until a choice is stored under the new one, for writing never
  // touches it.
  const text = store.get(name) ?? (earlier ? store.get(earlier) : null);
  // Only the exact opposite of the default changes the answer: for `sound`, "false" gives false,
  // while null or "yes" gives true.
  return text === String(!otherwise) ? !otherwise : otherwise;
}

export const switchNoticeSetting = (store: DeviceStore, setting: NoticeSetting, isOn: boolean): void =>
  store.set(ROWS[setting].name, String(isOn));
