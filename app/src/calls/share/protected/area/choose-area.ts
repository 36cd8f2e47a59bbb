import type { QuendleDesktop } from '../../../../../../lib/desktop-bridge.ts';
import type { Attempt } from '../../../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../../../lib/flow/clock.ts';
import type { OwnWindow } from '../../../../shell/own-window.ts';
import type { Crop } from '../../../camera/worker/auto-framer.ts';
import type { CallMarks } from '../../marks/call-marks.ts';
import type { RedactionBoxes } from '../boxes/boxes.ts';

export type AreaBridge = Pick<
  QuendleDesktop,
  | 'shareAreaMode'
  | 'armShareArea'
  | 'shareAreaState'
  | 'shareAreaCheck'
  | 'shareAreaAction'
  | 'onShareAreaState'
  | 'onShareAreaCheck'
>;

export type AreaShareNeeds = {
  readonly page: Window;
  readonly clock: Clock;
  readonly desktop: AreaBridge;
  /** Null where the desktop has none. */
  readonly boxes: RedactionBoxes | null;
  readonly marks: Pick<CallMarks, 'on' | 'onChange' | 'openPen'>;
  failed(error: unknown): void;
};

/** How the person says which part of their screen it is. `changed` gets null while nobody knows where that is. */
export type ChooseArea = (
  own: OwnWindow,
  attempt: Attempt,
  needs: AreaShareNeeds,
  changed: (area: Crop | null) => void,
) => Promise<MediaStream>;
