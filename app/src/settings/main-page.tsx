/*
 * Draws the list of all settings from `SETTINGS_PAGES`, one block for each group, and adds the row
 * for relays, which the table does not describe.
 */
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { CallsLine } from './calls/load-calls-page.ts';
import { SETTINGS_PAGES, type SettingsPageId, type SettingsPageProps } from './pages.ts';
import { SettingsRow } from './setting-rows.tsx';

export function MainPage(props: SettingsPageProps) {
  const { people, open, openRelays } = props;
  const { pubkey, name, picture } = people.shown();

  function rowOf(page: SettingsPageId) {
    const { title, row } = SETTINGS_PAGES[page];
    if (!row) return [];
    // Stays false without a key, and the row then gets its plain title and no avatar.
    const who = page === 'account' && pubkey !== null && { pubkey, picture, name: name ?? title };
    const view = (
      <SettingsRow
        key={page}
        icon={row.icon}
        avatar={who && <PersonAvatar {...who} />}
        title={who ? who.name : title}
        line={page === 'calls' ? <CallsLine {...props} /> : row.line}
        opens={page}
        onClick={() => open(page)}
      />
    );
    return [{ group: row.group, view }];
  }

  const relays = (
    <SettingsRow
      key="relays"
      icon="relay"
      title="Nostr relays"
      line="The servers that carry your rooms"
      {...(import.meta.env.HAS_PRIVATE_GROUPS && { opens: 'relays' })}
      onClick={import.meta.env.HAS_PRIVATE_GROUPS ? () => open('relays') : openRelays}
    />
  );
  // Pages without a `row`, such as "main" or "files", give an empty list and so fall out here.
  const pages = (Object.keys(SETTINGS_PAGES) as SettingsPageId[]).flatMap(rowOf);
  // Groups stand in the order in which they first occur. The relays come last in the list but
  // belong to group 3, so they land below Calls and above About.
  return [...Map.groupBy([...pages, { group: 3, view: relays }], ({ group }) => group)].map(([group, together]) => (
    <div key={group} class="rows">
      {together.map(({ view }) => view)}
    </div>
  ));
}
