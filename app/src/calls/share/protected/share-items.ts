import type { MenuItem } from '../../../../../lib/ui/menu.tsx';
import type { RoomCall } from '../../room-call.ts';
import type { CallMarks } from '../marks/call-marks.ts';

export type ShareItemsNeeds = {
  readonly call: Pick<RoomCall, 'protection' | 'share' | 'toggleScreenShare'>;
  readonly marks: CallMarks;
  failed(error: unknown): void;
};

/** In the menu of the call: what others are to see of this person's screen. */
export function shareItems({ call, marks, failed }: ShareItemsNeeds): readonly MenuItem[] {
  const { protection, share, toggleScreenShare } = call;
  if (!protection) return [];
  const { hasAreas, hasBoxes, hasMasks, tools, load } = protection;
  const boxes = tools?.boxes ?? null;
  const isHidden = boxes?.isHidden === true;
  const items: readonly (readonly [isOffered: boolean, item: MenuItem])[] = [
    [
      hasAreas && !share.isOn,
      {
        id: 'shareArea',
        label: 'Share an area',
        icon: 'fullScreen',
        run: () => toggleScreenShare((tools) => tools.area(marks)),
      },
    ],
    [
      hasMasks && !share.isOn,
      {
        id: 'shareProtected',
        label: 'Share with redaction',
        icon: 'eyeOff',
        run: () => toggleScreenShare((tools) => tools.masked()),
      },
    ],
    [
      hasBoxes,
      {
        id: 'addRedaction',
        label: boxes?.count ? 'Hide another part' : 'Hide part of the screen',
        icon: 'eyeOff',
        run: () =>
          void load()
            .then((loaded) => loaded.boxes?.add())
            .catch(failed),
      },
    ],
    [
      boxes !== null && boxes.count > 0,
      {
        id: 'toggleRedaction',
        label: boxes?.anyOn ? 'Redaction on' : 'Redaction off',
        icon: 'shield',
        toggle: true,
        checked: boxes?.anyOn === true,
        run: () => boxes?.setAll(!boxes.anyOn),
      },
    ],
    [
      boxes !== null && share.isOn,
      {
        id: 'hideShare',
        label: isHidden ? 'Show my share' : 'Hide my share',
        icon: isHidden ? 'eye' : 'eyeOff',
        run: () => boxes?.hide(!isHidden),
      },
    ],
  ];
  return items.filter(([isOffered]) => isOffered).map(([, item]) => item);
}
