/*
 * Shows the switch for helping others connect, with a folded explanation of what that costs. The
 * component decides nothing itself: the state comes ready-made, its sentences come from assistLine
 * and costNote, and a press is handed to choose.
 */
import { Icon } from '../../../../lib/ui/icons.tsx';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import { type AssistState, assistLine, costNote } from './words.ts';

type AssistSettingProps = { readonly state: AssistState; choose(isWanted: boolean): void };

/**
 * A state that is costly, which the control sets for a mobile device on a metered connection, gets
 * a single line in place of the switch and the explanation. While helping is impossible the switch
 * still works if it is on; once turned off, it stays disabled until helping is possible again.
 */
export function AssistSetting({ state, choose }: AssistSettingProps) {
  const { isWanted, isImpossible, isCostly } = state;
  if (isCostly) return <p class="hint">{assistLine(state)}</p>;
  return (
    <>
      <SwitchSetting
        id="toggleAssist"
        label="Help other people connect"
        hint={assistLine(state)}
        isOn={isWanted}
        // whoever helps can always stop
        disabled={isImpossible && !isWanted}
        choose={choose}
      />
      <details id="assistCosts" class="rows folded">
        <summary>
          What helping costs you
          <Icon name="chevron" />
        </summary>
        <p class="hint">{costNote(state)}</p>
        <p class="hint">
          Two people who cannot reach each other directly are one pair. This device will help three pairs at most, and
          stops being asked once it is full.
        </p>
        <p class="hint">
          The people you would be helping are already in the room with you. You can see and hear them now, and passing
          their video along gives you nothing you did not already have. What it does not let you do is pass one person
          off as another: every picture and voice is signed by whoever sent it, and a relabelled one is thrown out at
          the other end.
        </p>
        <p class="hint">
          Turn it off whenever you like, even in the middle of a call. Anybody you were helping finds another way round
          on their own, and neither your call nor theirs stops.
        </p>
      </details>
    </>
  );
}
