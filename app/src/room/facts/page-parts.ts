import { actingPerson, openRelaySettings } from '../../open/page-parts.ts';
import { commandsOnScreen } from '../page-parts.ts';
import { connectRelaySettings } from './connect-relay-settings.ts';

export const relaySettings = openRelaySettings.by((page) => {
  const inRoom = commandsOnScreen.of(page);
  return connectRelaySettings(page, actingPerson.of(page).account, () => inRoom.current?.shareRelays ?? null);
});
