/*
 * Lists the keys that others can know this device by, the storage in use, and the relays connected
 * at the time of drawing. A fact that is null gets no row. The storage figure arrives later and
 * draws the page again, while the rest is read during the drawing itself.
 */
import { useEffect, useState } from 'preact/hooks';
import { shortNpub } from '../account/short-npub.ts';
import { formatFileSize } from '../files/file-size.ts';
import { keptVisitor } from '../records/participant-key.ts';
import type { SettingsPageProps } from './pages.ts';

/** What others can tell this device by, and what it keeps. Nobody is asked for it. */
export function MetadataPage({ window, people, connectedRelays }: SettingsPageProps) {
  const used = useStorageInUse(window.navigator);
  const { pubkey } = people.shown();
  const visitor = keptVisitor(people.current.records);
  // Nothing here listens for changes, so a relay that connects later shows at the next drawing.
  const relays = connectedRelays();
  return (
    <>
      <dl class="rows">
        {pubkey !== null && <Fact name="Your account" value={shortNpub(pubkey)} />}
        {visitor !== null && <Fact name="Where you are a guest" value={shortNpub(visitor)} />}
        {used !== null && <Fact name="Kept on this device" value={formatFileSize(used)} />}
      </dl>
      <section class="rows" aria-labelledby="connectedRelaysTitle">
        <div class="rows-head">
          <h2 id="connectedRelaysTitle">Connected relays</h2>
        </div>
        <p class="rows-text">
          {relays.length === 0 ? 'None now.' : 'Each of them sees your internet address, and when you are here.'}
        </p>
        <ul>
          {relays.map((url) => (
            <li key={url} class="setting">
              {url.replace(/^wss:\/\//, '')}
            </li>
          ))}
        </ul>
      </section>
    </>
  );
}

/**
 * A term with its value, to stand inside a `dl`.
 */
const Fact = ({ name, value }: { readonly name: string; readonly value: string }) => (
  <div class="setting">
    <dt>{name}</dt>
    <dd>{value}</dd>
  </div>
);

/** Null until the engine has counted, and where it does not tell. */
function useStorageInUse({ storage }: Navigator): number | null {
  const [used, setUsed] = useState<number | null>(null);
  useEffect(() => {
    // Browsers leave `storage` out where the page has no secure context, and then the whole chain
    // is skipped and `used` stays null. A missing `usage` also becomes null, while a real 0 is
    // kept and shown. A failure only reaches the console.
    storage?.estimate().then(
      ({ usage }) => setUsed(usage ?? null),
      (error) => console.warn('What is kept here could not be counted:', error),
    );
  }, [storage]);
  return used;
}
