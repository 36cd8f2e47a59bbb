/*
 * Shows how long a sent message can be taken back, and whether receipts go out. Both are read from
 * `store` at each drawing and written inside `change`, so the component holds no state of its own.
 */
import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import { areReceiptsOn, switchReceipts } from '../conversation/delivery/receipt-sender.ts';
import { readSendDelay, SEND_DELAYS, saveSendDelay } from '../conversation/send/send-delay.ts';
import type { SettingsPageProps } from './pages.ts';

/**
 * An option's value is its number of seconds, but the select hands it back as text, so `Number`
 * converts it before it is saved. A delay of 0 is shown as "Off".
 */
export const MessagesPage = ({ store, change }: SettingsPageProps) => (
  <div class="rows">
    <div class="setting">
      <label for="sendDelay">Time to undo what you send</label>
      <select
        id="sendDelay"
        aria-describedby="sendDelayHint"
        value={readSendDelay(store)}
        onChange={({ currentTarget }) => change(() => saveSendDelay(store, Number(currentTarget.value)))}
      >
        {SEND_DELAYS.map((seconds) => (
          <option key={seconds} value={seconds}>
            {seconds === 0 ? 'Off' : `${seconds} seconds`}
          </option>
        ))}
      </select>
      <p id="sendDelayHint" class="hint">
        For so long a message waits on this device, and you can take it back.
      </p>
    </div>
    <SwitchSetting
      id="deliveryReceipts"
      label="Tell others when their messages have arrived"
      hint="Otherwise they only see that a message was sent."
      isOn={areReceiptsOn(store)}
      choose={(on) => change(() => switchReceipts(store, on))}
    />
  </div>
);
