import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { type RoomEnding, roomCountdown } from './countdown.ts';
import { formatRoomTime } from './end-texts.ts';
import { useNow } from './use-now.ts';

type FusePillProps = { readonly ending: RoomEnding; readonly seconds: SecondHand; readonly id?: string };

/** How long a room has left. One that can still be read afterwards is no cause for alarm, however near its end. */
export function FusePill({ ending, seconds, id }: FusePillProps) {
  const { endsAt, destruct } = ending;
  const { stage, text, spoken } = roomCountdown(ending, useNow(seconds));
  return (
    <span
      id={id}
      class="fusePill"
      data-stage={destruct ? stage : 'neutral'}
      title={`${destruct ? 'Self-destructs' : 'Ends'} ${formatRoomTime(endsAt)}`}
    >
      <Icon name="fuse" />
      <span class="fuseText" aria-hidden="true">
        {text}
      </span>
      <span class="for-ears">{spoken}</span>
    </span>
  );
}
