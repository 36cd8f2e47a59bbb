import type { CallTile, SharedScreen } from '../call-tiles.ts';
import { ScreenTile, Tile } from './tile.tsx';

type SmallPicturesProps = { readonly tiles: readonly CallTile[]; readonly screens: readonly SharedScreen[] };

/** Everybody in small, in rows: where the call is not what one looks at. */
export const SmallPictures = ({ tiles, screens }: SmallPicturesProps) => (
  <div class="small-pictures">
    {tiles.map((tile) => (
      <Tile key={tile.id} tile={tile} />
    ))}
    {screens.map((screen) => (
      <ScreenTile key={screen.id} screen={screen} />
    ))}
  </div>
);
