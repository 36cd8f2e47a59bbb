import { clamp } from '../../../../lib/clamp.ts';

/** A place in CSS pixels. */
export type Rect = { readonly x: number; readonly y: number; readonly width: number; readonly height: number };

export const CALL_VIEWS = ['gallery', 'speaker', 'share'] as const;
export type CallView = (typeof CALL_VIEWS)[number];
/** With one other person there is nothing to choose: they fill the stage. */
export type LayoutMode = CallView | 'solo';

export const CORNERS = ['bottom-right', 'bottom-left', 'top-left', 'top-right'] as const;
export type Corner = (typeof CORNERS)[number];

export type StripSide = 'right' | 'bottom';

export type StagedPerson = {
  readonly id: string;
  readonly isSelf: boolean;
  /** Width by height of their camera, when the picture is higher than wide. */
  readonly portrait: number | null;
};
export type StagedShare = { readonly id: string; readonly aspect: number };

export type StageContent = {
  readonly mode: LayoutMode;
  readonly width: number;
  readonly height: number;
  /** The people with a picture. In a gallery, those of the page in sight. */
  readonly people: readonly StagedPerson[];
  readonly shares: readonly StagedShare[];
  readonly featured: string | null;
  readonly selfCorner: Corner;
  /** The people who stand first among the small pictures. */
  readonly stripFirst: readonly string[];
  /** The side on which the small pictures stand now. */
  readonly stripSide: StripSide | null;
  /** How far the small pictures are scrolled. */
  readonly scroll: { readonly x: number; readonly y: number };
};

export type StageLayout = {
  readonly people: ReadonlyMap<string, Rect>;
  readonly shares: ReadonlyMap<string, Rect>;
  /** Lies over the other person. */
  readonly floating: string | null;
  readonly featured: string | null;
  readonly stripSide: StripSide | null;
};

const LANDSCAPE = 16 / 9;
/** Rings around two who speak do not touch. */
const GAP = 14;
const MARGIN = 10;
const SMALLEST_TILE = 160;
const LARGEST_STRIP_TILE = 256;
/** A face can still be told from another, with its name below. */
const SMALLEST_STRIP_TILE = 96;
/** The part of the longer side that the small pictures take. */
const STRIP_PART = 0.21;
const MOST_ON_PAGE = 9;
/** A note below the pictures makes the stage a little lower for a moment: nothing changes sides for that. */
const CLEARLY_LARGER = 1.3;
const FLOATING_INSET = 16;

/** The largest of that aspect inside, in the middle. */
export function fitAspect({ x, y, width, height }: Rect, aspect: number): Rect {
  const fitted = Math.floor(Math.min(width, height * aspect));
  const high = Math.floor(fitted / aspect);
  return {
    x: x + Math.floor((width - fitted) / 2),
    y: y + Math.floor((height - high) / 2),
    width: fitted,
    height: high,
  };
}

export type ViewChoice = {
  readonly view: CallView;
  readonly people: readonly Pick<StagedPerson, 'isSelf'>[];
  readonly hasShares: boolean;
};

export function chooseLayoutMode({ view, people, hasShares }: ViewChoice): LayoutMode {
  if (view === 'share') return hasShares ? 'share' : 'gallery';
  return !hasShares && people.length === 2 && people.some(({ isSelf }) => isSelf) ? 'solo' : view;
}

/** How many people fit on one page. */
export const galleryPageSize = (width: number, height: number): number =>
  Math.min(
    MOST_ON_PAGE,
    Math.max(1, Math.floor((width - GAP) / (SMALLEST_TILE + GAP))) * Math.max(1, Math.floor((height - GAP) / 100)),
  );

/** Tiles of one size, as large as they can be. A short last row stands in the middle. */
export function layoutGrid(area: Rect, count: number, aspect = LANDSCAPE): readonly Rect[] {
  const widthWith = (columns: number) => {
    const rows = Math.ceil(count / columns);
    return Math.min((area.width - (columns - 1) * GAP) / columns, ((area.height - (rows - 1) * GAP) / rows) * aspect);
  };
  let columns = 1;
  for (let more = 2; more <= count; more++) if (widthWith(more) > widthWith(columns)) columns = more;
  const width = Math.max(0, Math.floor(widthWith(columns)));
  const height = Math.floor(width / aspect);
  const rows = Math.ceil(count / columns);
  const top = area.y + centred(area.height, rows, height);
  return Array.from({ length: count }, (_, index) => {
    const row = Math.floor(index / columns);
    const inRow = Math.min(columns, count - row * columns);
    const left = area.x + centred(area.width, inRow, width);
    return { x: left + (index - row * columns) * (width + GAP), y: top + row * (height + GAP), width, height };
  });
}

/** What is free before so many in a row. Too many begin at the edge. */
const centred = (space: number, count: number, size: number) =>
  Math.max(0, Math.floor((space - (count * size + (count - 1) * GAP)) / 2));

export function layoutCall(content: StageContent): StageLayout {
  const { mode, width, height, people, shares } = content;
  const inner = {
    x: MARGIN,
    y: MARGIN,
    width: Math.max(0, width - 2 * MARGIN),
    height: Math.max(0, height - 2 * MARGIN),
  };
  if (mode === 'solo') return layoutSolo(inner, content);
  if (mode !== 'gallery') return layoutWithStrip(inner, content);
  const cells = layoutGrid(inner, people.length + shares.length);
  return {
    people: new Map(people.map((person, index) => [person.id, fitPerson(cells[index] as Rect, person)])),
    shares: new Map(shares.map(({ id }, index) => [id, cells[people.length + index] as Rect])),
    floating: null,
    featured: null,
    stripSide: null,
  };
}

const fitPerson = (place: Rect, { portrait }: StagedPerson, otherwise?: number): Rect => {
  const aspect = portrait ?? otherwise;
  return aspect === undefined ? place : fitAspect(place, aspect);
};

function layoutSolo(inner: Rect, { people, selfCorner }: StageContent): StageLayout {
  const self = people.find(({ isSelf }) => isSelf);
  const other = people.find(({ isSelf }) => !isSelf);
  if (!self || !other) throw new Error('Two people look at each other');
  const free = inner.height === 0 ? LANDSCAPE : clamp(inner.width / inner.height, 1 / LANDSCAPE, LANDSCAPE);
  const large = fitPerson(inner, other, free);
  const aspect = self.portrait ?? LANDSCAPE;
  const wanted = clamp(Math.round(large.width * 0.22), SMALLEST_TILE, 280);
  const highest = self.portrait ? Math.max(0, large.height - 2 * FLOATING_INSET) * aspect : wanted;
  const width = Math.max(0, Math.min(large.width - 2 * FLOATING_INSET, highest, wanted));
  const height = Math.round(width / aspect);
  const [vertical, horizontal] = selfCorner.split('-');
  const small = {
    x: horizontal === 'left' ? large.x + FLOATING_INSET : large.x + large.width - width - FLOATING_INSET,
    y: vertical === 'top' ? large.y + FLOATING_INSET : large.y + large.height - height - FLOATING_INSET,
    width,
    height,
  };
  return {
    people: new Map([
      [other.id, large],
      [self.id, small],
    ]),
    shares: new Map(),
    floating: self.id,
    featured: other.id,
    stripSide: null,
  };
}

/** One person, or what is shared, with everything else in small beside it. */
function layoutWithStrip(inner: Rect, content: StageContent): StageLayout {
  const { mode, people, shares, scroll } = content;
  const featured =
    mode === 'share'
      ? null
      : (people.find(({ id }) => id === content.featured) ?? people.find(({ isSelf }) => !isSelf) ?? people[0] ?? null);
  const small = [
    ...people.filter((person) => person !== featured).map(({ id }) => id),
    ...(mode === 'share' ? [] : shares.map(({ id }) => id)),
  ];
  const first = content.stripFirst.filter((id) => small.includes(id));
  const order = [...first, ...small.filter((id) => !first.includes(id))];
  const { large, strip, side } = splitStage(inner, order.length, content.stripSide);
  const stage = { ...large, x: large.x + scroll.x, y: large.y + scroll.y };

  const places = new Map(order.map((id, index) => [id, strip[index] as Rect]));
  const grid = shares.length === 1 ? [stage] : layoutGrid(stage, shares.length, shares[0]?.aspect);
  const placeOf = (person: StagedPerson) =>
    person === featured ? fitPerson(stage, person, LANDSCAPE) : fitPerson(places.get(person.id) as Rect, person);
  return {
    people: new Map(people.map((person) => [person.id, placeOf(person)])),
    shares: new Map(shares.map(({ id }, index) => [id, (mode === 'share' ? grid[index] : places.get(id)) as Rect])),
    floating: null,
    featured: featured?.id ?? null,
    stripSide: side,
  };
}

type Split = { readonly large: Rect; readonly strip: readonly Rect[]; readonly side: StripSide | null };

function splitStage(inner: Rect, count: number, before: StripSide | null): Split {
  if (count === 0) return { large: inner, strip: [], side: before };
  const longest = Math.max(inner.width, inner.height);
  const wanted = clamp(Math.round(longest * STRIP_PART), SMALLEST_TILE, LARGEST_STRIP_TILE);
  /** Small enough for all of them, as long as one sees who it is. */
  const tileFor = (free: number) => {
    const width = clamp(Math.floor(free), SMALLEST_STRIP_TILE, wanted);
    return { width, height: Math.floor(width / LANDSCAPE) };
  };
  const gaps = (count - 1) * GAP;
  const inColumn = tileFor(((inner.height - gaps) / count) * LANDSCAPE);
  const inRow = tileFor((inner.width - gaps) / count);
  const beside = { ...inner, width: Math.max(0, inner.width - inColumn.width - GAP) };
  const above = { ...inner, height: Math.max(0, inner.height - inRow.height - GAP) };
  const [besideArea, aboveArea] = [beside, above].map((large) => {
    const picture = fitAspect(large, LANDSCAPE);
    return picture.width * picture.height;
  }) as [number, number];
  const isBeside =
    besideArea * (before === 'right' ? CLEARLY_LARGER : 1) >= aboveArea * (before === 'bottom' ? CLEARLY_LARGER : 1);

  const top = inner.y + centred(inner.height, count, inColumn.height);
  const left = inner.x + centred(inner.width, count, inRow.width);
  const strip = Array.from({ length: count }, (_, index) =>
    isBeside
      ? { ...inColumn, x: beside.x + beside.width + GAP, y: top + index * (inColumn.height + GAP) }
      : { ...inRow, x: left + index * (inRow.width + GAP), y: above.y + above.height + GAP },
  );
  return { large: isBeside ? beside : above, strip, side: isBeside ? 'right' : 'bottom' };
}
