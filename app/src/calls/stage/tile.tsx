import type { ComponentChildren, CSSProperties } from 'preact';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { CheckChipButton } from '../../people/check-chip.tsx';
import type { CallTile, SharedScreen } from '../call-tiles.ts';
import { calledText } from '../call-words.ts';
import type { CallPicture } from '../received/call-pictures.ts';
import type { OutgoingRing } from '../ring/outgoing-ring.ts';
import { fitAspect, type Rect } from './layout.ts';

function at(place: Rect | undefined): CSSProperties | undefined {
  if (!place) return undefined;
  const { x, y, width, height } = place;
  return { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` };
}

type TileProps = {
  readonly tile: CallTile;
  /** The style sheet decides where none is given. */
  readonly place?: Rect;
  /** Shown large. */
  readonly isFeatured?: boolean;
  /** Lies over the other person, and can be moved. */
  readonly isFloating?: boolean;
  onPointerDown?(event: PointerEvent): void;
  /** What can be done with the picture. */
  readonly children?: ComponentChildren;
};

type CalledTileProps = {
  readonly tile: CallTile;
  readonly ring: OutgoingRing;
  readonly place: Rect | undefined;
};

/** A person: their picture, or their round. */
export const Tile = (props: TileProps) =>
  props.tile.called ? (
    <CalledTile tile={props.tile} ring={props.tile.called} place={props.place} />
  ) : (
    <PersonTile {...props} />
  );

const PersonTile = ({ tile, place, isFeatured, isFloating, onPointerDown, children }: TileProps) => (
  <article
    class={tile.isSpeaking ? 'participant onCall speaking' : 'participant onCall'}
    style={at(place)}
    data-participant={tile.id}
    data-self={tile.isSelf}
    data-featured={isFeatured || undefined}
    data-floating={isFloating || undefined}
    data-noted={Boolean(tile.note) || undefined}
    onPointerDown={onPointerDown}
  >
    {tile.cameras.length === 0 && (
      <RoomAvatar roomId={tile.id} title={tile.name} logo={tile.photo} sign={initialsOf(tile.name)} />
    )}
    {tile.cameras.map((camera) => (
      <Picture key={camera.id} {...camera} />
    ))}
    <h3>
      <span class="name" dir="auto">
        {tile.isSelf ? 'You' : tile.name}
      </span>
      {tile.note && <span class="note"> · {tile.note}</span>}
      {tile.isMuted && (
        <>
          <Icon name="micOff" />
          <span class="for-ears">muted</span>
        </>
      )}
      {tile.check && <CheckChipButton {...tile.check} />}
    </h3>
    {children}
  </article>
);

/** Somebody who has not come yet: it rings around them, as it does on their own screen. */
const CalledTile = ({ tile: { id, name, photo }, ring, place }: CalledTileProps) => (
  <article class="participant called" style={at(place)} data-participant={id} data-ringing={ring === 'ringing'}>
    <RoomAvatar roomId={id} title={name} logo={photo} sign={initialsOf(name)} />
    <h3>
      <span role="status">{calledText(name, ring)}</span>
    </h3>
  </article>
);

/** For the name of a screen, which covers nothing of it. */
const NAME_PX = 32;

function aroundScreen({ x, y, width, height }: Rect, aspect: number): Rect {
  const free = { x, y: y + NAME_PX, width, height: Math.max(0, height - NAME_PX) };
  const picture = fitAspect(free, aspect);
  return { ...picture, y: picture.y - NAME_PX, height: picture.height + NAME_PX };
}

type ScreenTileProps = {
  readonly screen: SharedScreen;
  readonly place?: Rect;
  /** What lies over the picture. */
  readonly children?: ComponentChildren;
  /** Shows it as large as the window. */
  expand?(): void;
};

/** What somebody shows of their screen. */
export function ScreenTile({ screen, place, children, expand }: ScreenTileProps) {
  const { name, isOwn, isMirror, aspect, picture } = screen;
  const title = isOwn ? (
    'Your screen'
  ) : (
    <>
      <bdi>{name}</bdi>’s screen
    </>
  );
  return (
    <article class="participant shared-screen" style={at(place && aroundScreen(place, aspect))}>
      <h3>
        {expand && !isMirror ? (
          <button
            class="shareExpand"
            type="button"
            data-share-device={picture.device}
            aria-label={`Expand screen share from ${name}`}
            onClick={expand}
          >
            <Icon name="expand" />
            <span>{title} · Expand</span>
          </button>
        ) : (
          <span class="name">{title}</span>
        )}
      </h3>
      {/* biome-ignore lint/a11y: its button does the same */}
      <div
        class="shared-picture"
        onClick={isOwn ? undefined : expand}
        onDblClick={isOwn && !isMirror ? expand : undefined}
      >
        {isMirror ? (
          <p class="hint">Preview paused while sharing</p>
        ) : (
          <>
            <Picture {...picture} />
            {children}
          </>
        )}
      </div>
    </article>
  );
}

const Picture = ({ video, role, isOwn }: CallPicture) => (
  <div
    class="media"
    data-screen={role === 'screen'}
    data-own={isOwn}
    ref={(place) => {
      if (!place || video.parentNode === place) return;
      place.replaceChildren(video);
      // the engine stops what leaves the document
      video.play().catch(() => {}); // it is gone already
    }}
  />
);

/** Where names look alike, the key stands behind them. */
const KEY_BEHIND = / \(npub1\S*\)$/u;

/** Of the first name and the last. */
function initialsOf(name: string): string {
  const words = name.replace(KEY_BEHIND, '').trim().split(/\s+/u);
  const ends = words.length > 1 ? [words[0], words.at(-1)] : [words[0]];
  return (
    ends
      .map((word) => [...(word ?? '')][0] ?? '')
      .join('')
      .toUpperCase() || '?'
  );
}
