import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import { isNoticeSettingOn, type NoticeSetting, switchNoticeSetting } from '../notifications/notice-settings.ts';
import { notificationScope, setNotificationScope } from '../notifications/notification-levels.ts';
import type { SettingsPageProps } from './pages.ts';

const LEVELS = [
  { level: 'all', label: 'Every message' },
  { level: 'mentions', label: 'Only mentions and replies' },
  { level: 'off', label: 'Nothing' },
] as const;

const IN_ALL_ROOMS = { kind: 'default' } as const;

export function NotificationsPage({ store, people, chime, change }: SettingsPageProps) {
  const { records, pubkey } = people.current;
  const chosen = notificationScope(records, pubkey, IN_ALL_ROOMS);
  const setting = (name: NoticeSetting) => ({
    isOn: isNoticeSettingOn(store, name),
    choose(on: boolean) {
      if (on && name !== 'showText') chime.unlock();
      change(() => switchNoticeSetting(store, name, on));
    },
  });
  return (
    <>
      <div class="rows">
        <SwitchSetting
          id="noticesOn"
          label="Notify me"
          hint="Of new messages and calls, and of guests who ask to come in"
          {...setting('notify')}
        />
        <SwitchSetting
          id="noticesShowText"
          label="Show the text of messages"
          hint="Otherwise a notice only says “New message”"
          {...setting('showText')}
        />
        <SwitchSetting id="noticesSound" label="Sound" {...setting('sound')}>
          <button class="link-button" type="button" onClick={() => void chime.play(true)}>
            Play the sound
          </button>
        </SwitchSetting>
      </div>
      <div class="rows" role="radiogroup" aria-labelledby="levelTitle" aria-describedby="levelHint">
        <div class="rows-head">
          <h2 id="levelTitle">In all rooms, notify me of</h2>
        </div>
        {LEVELS.map(({ level, label }) => (
          <label key={level} class="choice">
            <input
              type="radio"
              name="level"
              value={level}
              checked={level === chosen}
              onChange={() => change(() => setNotificationScope(records, pubkey, IN_ALL_ROOMS, level))}
            />
            {label}
          </label>
        ))}
        <p id="levelHint" class="rows-text">
          To choose differently for one room, or to mute it, open its menu in the list.
        </p>
      </div>
    </>
  );
}
