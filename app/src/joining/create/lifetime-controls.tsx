import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import { SELF_DESTRUCT_EXPLANATION } from '../../room/endings/end-texts.ts';
import { useNow } from '../../room/endings/use-now.ts';
import { LIFETIMES, type LifetimeChoice, lifetimeSummary, MOST_DAYS } from './room-lifetime.ts';

type LifetimeProps = {
  readonly choice: LifetimeChoice;
  readonly change: (change: Partial<LifetimeChoice>) => void;
  readonly seconds: SecondHand;
  /** Its people delete it in any case. */
  readonly alwaysDestructs: boolean;
};

/** Whether a new room ends, when, and what becomes of it then. */
export const LifetimeControls = ({ choice, change, seconds, alwaysDestructs }: LifetimeProps) => (
  <div class="rows">
    <div id="roomEndsRow" class="setting">
      <label for="roomEnds">Ends</label>
      <select
        id="roomEnds"
        aria-describedby="roomEndsHint"
        onChange={({ currentTarget }) => change({ ends: currentTarget.value })}
      >
        {LIFETIMES.map(([value, text]) => (
          <option key={value} value={value} selected={value === choice.ends}>
            {text}
          </option>
        ))}
      </select>
      {choice.ends !== '0' && (
        <p id="roomEndsHint" class="hint">
          A conference room. On that date its link stops working and its messages are wiped from relays that honour
          expiry.
        </p>
      )}
    </div>
    {choice.ends === 'duration' && (
      <Duration choice={alwaysDestructs ? { ...choice, destruct: true } : choice} change={change} seconds={seconds} />
    )}
    {choice.ends !== '0' && !alwaysDestructs && <WhenItEnds choice={choice} change={change} />}
  </div>
);

const WhenItEnds = ({ choice, change }: Pick<LifetimeProps, 'choice' | 'change'>) => (
  <div id="roomWhenEndsRow" class="setting">
    <label for="roomWhenEnds">When it ends</label>
    <select
      id="roomWhenEnds"
      aria-describedby="roomWhenEndsHint"
      onChange={({ currentTarget }) => change({ destruct: currentTarget.value === 'destruct' })}
    >
      <option value="destruct" selected={choice.destruct}>
        Self-destruct
      </option>
      <option value="keep" selected={!choice.destruct}>
        Keep it read-only
      </option>
    </select>
    {choice.destruct && (
      <p id="roomWhenEndsHint" class="hint">
        {SELF_DESTRUCT_EXPLANATION}
      </p>
    )}
  </div>
);

const SLIDERS = [
  { part: 'days', id: 'roomDurationDays', label: 'Days', max: MOST_DAYS },
  { part: 'hours', id: 'roomDurationHours', label: 'Hours', max: 23 },
  { part: 'minutes', id: 'roomDurationMinutes', label: 'Minutes', max: 59 },
] as const;

const Duration = ({ choice, change, seconds }: Omit<LifetimeProps, 'alwaysDestructs'>) => (
  <fieldset id="roomDuration">
    <legend class="for-ears">Room lifetime</legend>
    {SLIDERS.map(({ part, id, label, max }) => (
      <>
        <label for={id}>{label}</label>
        <input
          id={id}
          type="range"
          max={max}
          value={choice[part]}
          disabled={part !== 'days' && choice.days === MOST_DAYS}
          onInput={({ currentTarget }) => change({ [part]: currentTarget.valueAsNumber })}
        />
        <output for={id}>{choice[part]}</output>
      </>
    ))}
    <p id="roomDurationSummary" class="hint">
      {lifetimeSummary(choice, useNow(seconds))}
    </p>
  </fieldset>
);
