import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { checkRelayList } from '../../../../lib/nostr/relay-url.ts';
import type { RelayDescription } from '../../../../lib/nostr/transport.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { type RelayHint, type RelayScope, roomOf } from '../relay-choices.ts';
import type { RelayConnections } from '../relay-connections.ts';
import { openOwnRelayGuide } from './own-relay-guide.tsx';
import { readsAndWrites, type ShownRelay } from './relay-row.tsx';
import { focusRow, RelaySettings, type RelaySettingsActions } from './relay-settings-view.tsx';

export type RelaySettingsNeeds = {
  readonly relays: RelayConnections;
  readonly clock: Clock;
  /** The room on screen, or null. */
  room(): { readonly scope: RelayScope; readonly hints: readonly RelayHint[] } | null;
  /** Whether somebody is signed in who can introduce themselves to a relay. */
  canIdentify(): boolean;
  readonly hasSignerApp: boolean;
  /** Asks the person whether the relay may know who they are. True when it may. */
  identify(scope: RelayScope, url: string): Promise<boolean>;
  /** For whoever made the room. `run` gives what to say, or nothing when the person called it off. */
  readonly share?: { available(scope: RelayScope): boolean; run(urls: readonly string[]): Promise<string> };
};

const REFRESH_MS = 1_000;

/** No event has this id: the question only keeps the relays connected. */
const NOTHING = [{ ids: ['0'.repeat(64)], limit: 1 }];

/** Lets a person edit their relays and see how each of them does: at first those of the room on screen, unless told otherwise. */
export function openRelaySettings(document: Document, needs: RelaySettingsNeeds, scope?: RelayScope): void {
  openSheet(document, {
    id: 'relaySettings',
    label: 'relaySettingsTitle',
    focus: '#relayScope',
    closedBy: 'closerequest',
    view: (sheet) => relaySettingsIn(sheet, needs, scope),
  });
}

function relaySettingsIn(sheet: Sheet, needs: RelaySettingsNeeds, wanted?: RelayScope) {
  const { relays, clock, share } = needs;
  const { dialog, redraw } = sheet;
  const room = needs.room();
  let scope: RelayScope = wanted ?? room?.scope ?? 'default';
  /** As it is edited: nothing of it counts before it is applied. */
  let list: readonly RelayDescription[] = [];
  let status = '';
  /** A question about this relay, or the sharing, waits for the person. */
  let asking: string | null = null;
  let stopWatching = () => {};

  const hints = () => (room?.scope === scope ? room.hints : []);

  function load(): void {
    list = relays.choices.personal(scope, hints());
    status = '';
    watch();
    redraw();
  }

  /** Whoever looks at relays wants to know whether they work, also when nothing else needs them now. */
  function watch(): void {
    stopWatching();
    stopWatching = () => {};
    try {
      const pool = relays.pool(scope, hints());
      stopWatching = pool.close;
      pool.subscribe(NOTHING, () => {});
    } catch (error) {
      console.warn('The relays cannot be tried out:', error);
    }
  }

  function edit(next: readonly RelayDescription[], text: string): void {
    list = next;
    say(text);
  }

  function say(text: string): void {
    status = text;
    redraw();
  }

  /** A refusal stands in the status line, and everything stays as it was typed. */
  function orSayWhyNot(work: () => void): void {
    try {
      work();
    } catch (error) {
      say(messageOf(error));
    }
  }

  /** What waits for the person says nothing any more once they look at other relays. */
  async function ask(about: string, work: () => Promise<string>): Promise<void> {
    const asked = scope;
    const page = dialog.ownerDocument;
    const pressed = page.activeElement as HTMLElement | null;
    asking = about;
    redraw();
    const text = await sheet.stayOpenFor(work()).catch(messageOf);
    asking = null;
    if (scope === asked && text) status = text;
    redraw();
    // the button lost the focus while it was disabled
    if (page.activeElement === page.body || page.activeElement === dialog) pressed?.focus();
  }

  const actions: RelaySettingsActions = {
    close: sheet.close,
    choose(next) {
      scope = next;
      load();
    },
    move(url, by) {
      const from = list.findIndex((relay) => relay.url === url);
      const moved = [...list];
      moved.splice(from + by, 0, ...moved.splice(from, 1));
      edit(moved, 'Relay order changed. Apply changes to use it.');
      focusRow(dialog, url, by < 0 ? ['up', 'down'] : ['down', 'up']);
    },
    changeAccess(url, access) {
      const changed = list.map((relay) => (relay.url === url ? { ...relay, ...readsAndWrites(access) } : relay));
      edit(changed, 'Access changed. Apply changes to use it.');
    },
    remove(url) {
      const next = list[list.findIndex((relay) => relay.url === url) + 1] ?? list.at(-2);
      const rest = list.filter((relay) => relay.url !== url);
      edit(rest, 'Relay removed from the list. Apply changes to disconnect.');
      focusRow(dialog, next?.url, ['remove']);
    },
    markCircle: (url, on) =>
      orSayWhyNot(() => {
        relays.circle.mark(url, on);
        say(
          on
            ? 'Marked as a box of your circle. A message to it alone shows as sheltered.'
            : 'No longer a box of your circle.',
        );
      }),
    identify: (url) =>
      ask(url, async () => {
        if (relays.grants.knownAs(scope, url) !== null) {
          relays.grants.set(scope, url, null, hints());
          return 'Identity permission withdrawn. This relay stays disconnected here until you approve it again or remove it.';
        }
        const permitted = await needs.identify(scope, url);
        return permitted
          ? 'Identity permitted here for this tab. Your signer may ask you to approve authentication.'
          : '';
      }),
    add(url, access) {
      try {
        edit(
          checkRelayList([...list, { url, ...readsAndWrites(access) }]),
          'Relay added to the list. Apply changes to connect.',
        );
        return true;
      } catch (error) {
        say(messageOf(error));
        return false;
      }
    },
    apply: () =>
      orSayWhyNot(() => {
        relays.choices.save(scope, list);
        load();
        say('Saved on this device. Connections updated.');
      }),
    reconnect() {
      relays.reconnect(scope);
      say('Retrying the saved relay connections.');
    },
    share() {
      const saved = relays.choices.personal(scope, hints());
      if (!share) return;
      if (JSON.stringify(saved) !== JSON.stringify(list)) return say('Apply changes first, then share them.');
      void ask('share', () => share.run(saved.map(({ url }) => url)));
    },
    showGuide: () => openOwnRelayGuide(dialog.ownerDocument.defaultView as Window),
  };

  function draw() {
    const health = new Map(relays.health(scope, hints()).map((relay) => [relay.url, relay]));
    const connectedElsewhere = relays.connected(scope);
    const show = (relay: RelayDescription): ShownRelay => {
      const { url } = relay;
      const isIdentified = relays.grants.knownAs(scope, url) !== null;
      return {
        ...relay,
        health: health.get(url),
        isConnectedElsewhere: connectedElsewhere.has(url),
        circle: !relays.circle.has(url) ? 'no' : relays.circle.isMarked(url) ? 'marked' : 'verified',
        isIdentified,
        identifyProblem: identifyProblem(health.has(url), isIdentified || needs.canIdentify()),
        isAsking: asking === url,
      };
    };
    const listed = new Set(list.map(({ url }) => url));
    const shared = relays.choices.sharedRelays(roomOf(scope)).filter((url) => !listed.has(url));
    return (
      <RelaySettings
        scope={scope}
        roomScope={room?.scope ?? null}
        roomRelays={shared.map((url) => show({ url, read: true, write: true }))}
        relays={list.map(show)}
        sharing={share?.available(scope) ? (asking === 'share' ? 'busy' : 'ready') : null}
        status={status}
        hasSignerApp={needs.hasSignerApp}
        actions={actions}
      />
    );
  }

  load();
  sheet.onClose(() => stopWatching());
  sheet.onClose(every(clock, REFRESH_MS, redraw));
  return draw;
}

function identifyProblem(isApplied: boolean, canIdentify: boolean): string | null {
  if (!isApplied) return 'Apply this relay first';
  return canIdentify ? null : 'Sign in to choose an authentication identity';
}
