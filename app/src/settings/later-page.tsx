/*
 * Wraps a component whose code is fetched when it is first mounted, and offers the same fetch as
 * `load`, so that it can also be started earlier.
 */
import type { FunctionComponent } from 'preact';
import { useEffect, useState } from 'preact/hooks';

export type LaterPage<Props> = FunctionComponent<Props> & { load(): Promise<void> };

/** For what few people look at: its code comes when somebody goes there. */
export function laterPage<Props extends object>(load: () => Promise<FunctionComponent<Props>>): LaterPage<Props> {
  let Loaded: FunctionComponent<Props> | null = null;
  const loaded = async () => {
    Loaded ??= await load();
  };

  function Page(props: Props) {
    // The fetched component is kept outside, shared between mounts; this state only forces another
    // drawing.
    const [, redraw] = useState(false);
    useEffect(() => {
      if (!Loaded) void loaded().then(() => redraw(true));
    }, []);
    return Loaded && <Loaded {...props} />;
  }
  return Object.assign(Page, { load: loaded });
}
