/*
 * Draws the switches for notices, their text and their sound, and the choice of level for all
 * rooms. The switches live in the device's `store`, while the level is kept in the person's
 * records under their key. Switching notices on first asks the browser for leave; the other two
 * switches write directly.
 */
import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import { isNoticeSettingOn, type NoticeSetting, switchNoticeSetting } from '../notifications/notice-settings.ts';
import { notificationScope, setNotificationScope } from '../notifications/notification-levels.ts';
import type { SettingsPageProps } from './pages.ts';

/**
 * `as const` keeps the levels as literal words, so the choice below passes one of these three and
 * not just any string.
 */
const LEVELS = [
  { level: 'all', label: 'Every message' },
  { level: 'mentions', label: 'Only mentions and replies' },
  { level: 'off', label: 'Nothing' },
] as const;

const IN_ALL_ROOMS = { kind: 'default' } as const;

const NOT_ALLOWED =
  'Your browser shows no notifications of this page. Allow them beside its address, then switch them on again.';

export function NotificationsPage({ store, people, chime, browserNotices, change, showStatus }: SettingsPageProps) {
  const { records, pubkey } = people.current;
  const chosen = notificationScope(records, pubkey, IN_ALL_ROOMS);
  // Gives the state and the action of one switch, ready to be spread into a `SwitchSetting`.
  const setting = (name: NoticeSetting) => ({
    isOn: isNoticeSettingOn(store, name),
    choose(on: boolean) {
      // Browsers may hold sound back until the person has acted on the page, so switching on is
      // also the moment to unlock the chime. Showing text has nothing to do with sound and leaves
      // it alone.
      if (on && name !== 'showText') chime.unlock();
      change(() => switchNoticeSetting(store, name, on));
    },
  });
  const notify = setting('notify');
  async function choose(on: boolean): Promise<void> {
    // Checked from left to right: switching off asks nothing, and where `browserNotices` is null
    // there is nobody to ask. Only switching on in a browser waits for an answer.
    const isAllowed = !on || browserNotices === null || (await browserNotices.ask());
    // Written after the answer, so the setting is not stored as on while the question is open. A
    // refusal stores off, even if on was stored before.
    notify.choose(on && isAllowed);
    if (!isAllowed) showStatus({ kind: 'problem', text: NOT_ALLOWED });
  }
  // The first switch shows off when the setting is on but the browser does not allow notices.
  // Where `browserNotices` is null, the comparison is `undefined !== false`, so the setting alone
  // decides.
  return (
    <>
      <div class="rows">
        <SwitchSetting
          id="noticesOn"
          label="Notify me"
          hint="Of new messages and calls, and of guests who ask to come into the room that you have open, or into a room at home"
          isOn={notify.isOn && browserNotices?.isAllowed !== false}
          choose={(on) => void choose(on)}
        />
        <SwitchSetting
          id="noticesShowText"
          label="Show the text of messages"
          hint={`Otherwise a notice only says “New message”${browserNotices ? '. Your browser keeps what notices say on its disk, where others may read it' : ''}`}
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
