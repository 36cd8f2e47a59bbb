/*
 * Draws the button for the less used call controls and builds its menu from the state that the
 * call hands in. The sections go to the button as a function, so they come from the needs as they
 * are when it is called, not when the button was drawn. No state is kept here: a toggle reads its
 * check mark from the same object that its entry changes when pressed.
 */
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem, type MenuSections } from '../../../../lib/ui/menu.tsx';
import type { AgentHearing } from '../agents/hearing.ts';
import type { OwnCall } from '../own-call.ts';
import type { DrawingsWindow } from '../share/drawings-window.tsx';
import type { CallDevice } from './chosen-device.ts';
import type { DeviceList } from './device-list.ts';
import { RESUME } from './device-problems.ts';
import type { OwnView } from './own-view.ts';

export type CallMenuNeeds = {
  readonly list: DeviceList;
  readonly ownView: OwnView;
  /**
   * Of `tracks` the menu reads `muted` and `turn`, to offer devices that can be resumed.
   */
  readonly own: Pick<OwnCall, 'isQuiet' | 'beQuiet' | 'tracks'>;
  readonly hearing: Pick<AgentHearing, 'isOn' | 'choose'>;
  /** What others are to see of the person's screen. */
  share(): readonly MenuItem[];
  /** Shows how the person is seen and heard. */
  showEffects(): void;
  /**
   * `toggle` goes into the entry without its object, as does the one of `drawings`, so neither may
   * rely on `this`.
   */
  readonly recording: { readonly isOn: boolean; toggle(): void };
  /** Null for whoever did not make the room. */
  readonly openMeeting: (() => void) | null;
  /** Shows what comes from each microphone. */
  showMicrophones(): void;
  /** Null unless this person shares their screen, and where windows cannot float. */
  readonly drawings: DrawingsWindow | null;
  /** Null where nobody else may come in. */
  readonly invite: (() => void) | null;
  /** Says how each device is connected. */
  showConnections(): void;
  /**
   * Adds a disabled line that tells of it; nothing in the menu changes it.
   */
  readonly hidesAddress: boolean;
};

/**
 * The order here is the order in the menu, and the device key also ends the entry's id, as in
 * `callMore-mic`.
 */
const DEVICES: readonly (readonly [device: CallDevice, label: string, icon: IconName])[] = [
  ['mic', 'Microphone', 'mic'],
  ['camera', 'Camera', 'video'],
  ['speaker', 'Speaker', 'speaker'],
];

/** What one does less often on a call. */
export const CallMenu = (needs: CallMenuNeeds) => (
  <MenuButton id="callMoreMenu" label="More call controls" class="call-button" sections={() => sectionsFor(needs)}>
    <Icon name="more" />
    <span>More</span>
  </MenuButton>
);

/**
 * What does not apply leaves an empty section behind, as when nothing is muted or `drawings` is
 * null, so the menu has to cope with empty ones.
 */
const sectionsFor = ({
  list,
  ownView,
  own,
  hearing,
  recording,
  openMeeting,
  showEffects,
  showMicrophones,
  drawings,
  share,
  invite,
  showConnections,
  hidesAddress,
}: CallMenuNeeds): MenuSections => [
  [{ label: 'Effects…', icon: 'effects', run: showEffects }],
  DEVICES.flatMap(([device, label, icon]): readonly MenuItem[] => {
    const found = list.of(device);
    // Without a device of this kind there is no entry, rather than one that opens onto nothing, as
    // where a browser lists no speakers.
    if (found.length === 0) return [];
    // One section with a line for each device. It uses the devices found when the outer menu was
    // built, and the inner `label` is the device's own, not that of its kind.
    const choices = () => [
      found.map(({ id, label, isUsed }) => ({ label, checked: isUsed, run: () => list.choose(device, id) })),
    ];
    return [{ id: `callMore-${device}`, label, icon, sections: choices }];
  }),
  [
    {
      id: 'recordToggle',
      label: recording.isOn ? 'Stop recording' : 'Record call…',
      icon: 'record',
      run: recording.toggle,
    },
    ...(openMeeting ? [{ label: 'Run as a meeting…', icon: 'people', run: openMeeting } as const] : []),
  ],
  [
    {
      label: 'Use beside another device',
      icon: 'devices',
      toggle: true,
      checked: own.isQuiet,
      // The state is read again at the press, so this turns round what holds then, even if the
      // check mark is older.
      run: () => own.beQuiet(!own.isQuiet),
    },
    {
      label: 'Mirror my view',
      icon: 'video',
      toggle: true,
      checked: ownView.isMirrored,
      run: () => ownView.mirror(!ownView.isMirrored),
    },
    {
      id: 'toggleAgentsHear',
      label: 'Let agents hear me',
      icon: 'ear',
      toggle: true,
      checked: hearing.isOn,
      run: () => hearing.choose(!hearing.isOn),
    },
  ],
  share(),
  resuming(own.tracks),
  drawings
    ? [
        {
          id: 'toggleFloatingMarks',
          label: 'Show drawings in a floating window',
          icon: 'popOut',
          toggle: true,
          checked: drawings.isOpen,
          run: drawings.toggle,
        },
      ]
    : [],
  invite ? [{ label: 'Invite people…', icon: 'personAdd', run: invite }] : [],
  [
    { label: 'Participant microphones…', icon: 'people', run: showMicrophones },
    { label: 'Connection details…', icon: 'relay', run: showConnections },
    ...(hidesAddress ? [{ label: 'IP address hidden on this call', disabled: true, run() {} }] : []),
  ],
];

/**
 * Gives no entry at all while nothing is muted. `turn` is taken out of its object and called
 * alone, so it may not rely on `this`.
 */
function resuming({ muted, turn }: OwnCall['tracks']): readonly MenuItem[] {
  const resume = () => {
    for (const device of muted) turn(device, true);
  };
  // The label is the constant that `mutedText` also names, so the message and the entry it points
  // to cannot drift apart.
  return muted.length > 0 ? [{ id: 'resumeCallMedia', label: RESUME, icon: 'undo', run: resume }] : [];
}
