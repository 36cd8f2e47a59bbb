/** In pixels of the page. */
export type Box = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };

export type PickerPlace = Box & {
  /** What can be done without is folded away. */
  readonly isCompact: boolean;
  readonly isPhone: boolean;
};

export type PickerSurroundings = {
  /** What one sees of the page. */
  readonly view: Box;
  /** The button that asked for it. */
  readonly anchor: Box;
  /** The message box, when what is chosen goes there: the picker leaves it in sight. */
  readonly composer: Box | null;
};

const GAP = 8;
const PHONE = { below: 640, height: 450, around: 112, left: 6 };
const WIDTH = 460;
const HEIGHT = 540;
const AROUND = 24;
/** Less than this is of no use. */
const LEAST_HEIGHT = 180;
/** Enough to stay above the message box, even where there is more room below. */
const GOOD_HEIGHT = 240;
const COMPACT = { view: 500, height: 340 };

/** Above the button or below it, wherever there is room, and never outside the window. */
export function placePicker({ view, anchor, composer }: PickerSurroundings): PickerPlace {
  const isPhone = view.width < PHONE.below;
  const width = Math.min(isPhone ? view.width : WIDTH, view.width - 2 * GAP);
  const wanted = Math.min(
    isPhone ? PHONE.height : HEIGHT,
    Math.max(LEAST_HEIGHT, view.height - (isPhone ? PHONE.around : AROUND)),
  );

  const first = view.top + GAP;
  const last = view.top + view.height - GAP;
  const upperEnd = Math.min(last, (composer ?? anchor).top - GAP);
  const lowerStart = Math.max(first, anchor.top + anchor.height + GAP);
  const above = Math.max(0, upperEnd - first);
  const below = Math.max(0, last - lowerStart);
  const isAbove = above >= below || (composer !== null && above >= Math.min(wanted, GOOD_HEIGHT));

  const room = isAbove ? above : below;
  const fits = room >= LEAST_HEIGHT;
  const height = Math.min(wanted, fits ? room : view.height - 2 * GAP);
  const left = Math.min(anchor.left + anchor.width - width, view.left + view.width - width - GAP);
  return {
    left: isPhone ? view.left + PHONE.left : Math.max(view.left + GAP, left),
    top: !fits ? first : isAbove ? Math.max(first, upperEnd - height) : lowerStart,
    width,
    height,
    isCompact: view.height < COMPACT.view || height < COMPACT.height,
    isPhone,
  };
}
