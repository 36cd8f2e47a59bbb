/*
 * Draws a strip with the room's title, a microphone switch, a button to leave and one to return.
 * It keeps no state: the look of the microphone button follows micOn, and each press goes straight
 * to the callback that came with the props.
 */
import { Icon } from '../../../../lib/ui/icons.tsx';

export type CallChatBar = {
  readonly title: string;
  readonly micOn: boolean;
  toggleMic(): void;
  leave(): void;
  /** Back to the pictures. */
  back(): void;
};

/** What is left of the call while the chat fills a phone. */
export const ChatBar = ({ title, micOn, toggleMic, leave, back }: CallChatBar) => (
  <div id="callChatBar">
    <p>
      On a call in <bdi>{title}</bdi>
    </p>
    <button
      class="call-button"
      type="button"
      data-on={micOn}
      aria-pressed={micOn}
      aria-label="Microphone"
      onClick={toggleMic}
    >
      <Icon name={micOn ? 'mic' : 'micOff'} />
    </button>
    <button class="call-button danger" type="button" aria-label="Leave call" onClick={leave}>
      <Icon name="hangup" />
    </button>
    <button id="callChatBarReturn" class="primary" type="button" onClick={back}>
      Return
    </button>
  </div>
);
