import { WIRREL_FRAGMENT } from '../../../lib/call-relay-node/pairing.ts';
import { DONATIONS } from '../../../lib/config/endpoints.ts';
import { type ActingPerson, createActingPerson } from '../account/acting-person.ts';
import { createGroupKeysAtSignOut } from '../account/group-keys.ts';
import { createAccountProfile } from '../account/profile/account-profile.ts';
import { createLookupSettings, type LookupSettings } from '../account/profile/profile-settings.ts';
import { createSignerApproval } from '../account/signer-approval.ts';
import { createPairedNode } from '../call-relay-node/paired/paired-node.ts';
import { windowNodeRequests } from '../call-relay-node/window-requests.ts';
import { windowPublicRelays } from '../calls/public-relays/window-public-relays.ts';
import { createWindowCall, type WindowCall } from '../calls/window-call.ts';
import { createChatArtPicker } from '../chat-art/chat-art-picker.ts';
import { createComposer } from '../conversation/composer/composer.ts';
import { createConversationScreen } from '../conversation/conversation-screen.ts';
import { createLogScreen, type LogNeeds } from '../conversation/log/show-log.ts';
import { createSearchDialog } from '../conversation/search/conversation-search-dialog.tsx';
import { createPageFiles } from '../files/page-files.ts';
import type { WindowHistory } from '../history/connect-history.ts';
import { createArrivedNodeLink } from '../home-node/arrived-link.ts';
import type { WindowHome } from '../home-server/window-home.ts';
import { connectPrivateGroups } from '../mls/connect-groups.ts';
import { leftOfGroups } from '../mls/link/forget-guard.ts';
import { createBrowserNotices } from '../notifications/browser-notices.ts';
import { createChime } from '../notifications/chime.ts';
import { createDeliver } from '../notifications/deliver.ts';
import { isNoticeSettingOn } from '../notifications/notice-settings.ts';
import type { Page } from '../open/page.ts';
import type { RoomContext } from '../open/room-context.ts';
import { connectInbox } from '../people/inbox/connect-inbox.ts';
import type { PeopleInboxNeeds } from '../people/inbox/people-inbox.ts';
import { followKnownPeople } from '../people/known-people.ts';
import { connectExtensionMessages } from '../people/messages-dialog/extension-messages.ts';
import { createPeopleOffers } from '../people/pane/host.ts';
import { prepareLogoImage } from '../pictures/crop.ts';
import { createKeptPictures } from '../pictures/kept-pictures.ts';
import { createPeoplePictures, type PeoplePictures, type PictureRing } from '../pictures/people-pictures.ts';
import type { RoomFacts } from '../room/facts/room-facts.ts';
import { laterPage } from '../settings/later-page.tsx';
import type { ShowSettingsPage } from '../settings/settings-pane.tsx';
import { createDestinations } from '../shell/destinations.tsx';
import { connectDiagnostics } from './connect-diagnostics.ts';
import { connectHostedRelay } from './connect-hosted-relay.ts';
import { connectPeople } from './connect-people.ts';
import { connectRelaySettings } from './connect-relay-settings.ts';
import { connectSettings } from './connect-settings.ts';
import type { PageNeeds } from './create-page.ts';
import { byId } from './page-elements.ts';
import { part } from './start-problem.ts';

export type PageParts = ReturnType<typeof pageParts>;

/** What the window asks of the room on screen, and of whoever acts here. */
type HereNeeds = { readonly home: WindowHome } & Pick<LogNeeds, 'invite' | 'joinRule' | 'readers'> &
  Pick<PeopleInboxNeeds, 'keepInvitation'> & {
    shareRelays(): RoomFacts['shareRelays'];
    openRoom(room: Pick<RoomContext, 'link' | 'title'>): void;
  };

/** Everything that the window has once, whoever acts in it. A new subject adds a line. */
export function pageParts(
  page: Page,
  needs: PageNeeds,
  { home, shareRelays, keepInvitation, openRoom, ...room }: HereNeeds,
) {
  const { window, clock, store, network } = page;
  const chime = createChime({ clock, createContext: () => new AudioContext() });
  const windowCall = createWindowCall(window.quendleDesktop);
  const { quendleDesktop: desktop } = window;
  const browserNotices = createBrowserNotices(window);
  const notices = desktop ?? browserNotices;
  const deliver = createDeliver({
    store,
    system: notices,
    chime: desktop ? chime : null,
    isOnCall: () => windowCall.isOn,
  });
  const mayNotify = () => (desktop !== undefined || browserNotices.isAllowed) && isNoticeSettingOn(store, 'notify');
  window.addEventListener('pointerdown', () => mayNotify() && chime.unlock(), { once: true });
  const { showDestination, setUnread, setRelay } = createDestinations(byId('shell'), byId('railPlaces'));
  const lookups = createLookupSettings(store);
  const showSettingsPage: ShowSettingsPage = (id) => showPage(id);
  const pictures = createPeoplePictures({
    kept: createKeptPictures(page.largeRecords.of('', 'pictures'), page.lock),
    clock,
    load: network.fetch,
    mayAsk: network.current,
    Ring: DONATIONS.recipient ? donorRing(page) : undefined,
  });
  // earlier versions kept them in the clear
  void window.caches.delete('quendle-people-pictures-v1').catch(() => {});
  network.listen(() => network.nostr || pictures.clear());
  lookups.listen(() => lookups.profiles || pictures.clear());
  const people = part('account', () =>
    accountParts(page, needs, { home, lookups, pictures, windowCall, openRoom }, showSettingsPage),
  );
  const diagnose = connectDiagnostics(page, people, chime);
  const publicRelays = windowPublicRelays(page);
  const askNode = windowNodeRequests(page);
  const openPool = () => page.relays.pool('default');
  const pairedNode = createPairedNode({ ...page, people, ask: askNode, openPool });
  window.quendleDesktop?.onWirrelPairing((fragment) => void pairedNode.pair(fragment));
  const hostedRelay = connectHostedRelay(page, people.account, pairedNode);
  hostedRelay?.onChange(() => setRelay(hostedRelay.isOn ? () => void showSettingsPage('callRelay') : null));
  const offers = createPeopleOffers();
  const known = part('known people', () => followKnownPeople(page, people, lookups, offers));
  const inbox = part('private messages', () => connectInbox(page, people, known, keepInvitation));
  inbox.onChange(() => {
    const written = inbox.current?.threads.filter(({ sent }) => sent > 0).map(({ peer }) => peer);
    known.writesTo(new Set(written));
  });
  const { openInboxRelays, showPerson, mayLoseDrafts } = connectPeople(page, {
    people,
    lookups,
    pictures,
    offers,
    known,
    inbox,
    setUnread,
    openAccount: () => void showSettingsPage('account'),
  });
  const extensionMessages = connectExtensionMessages(page, people, {
    inbox: () => inbox.current,
    keepInvitation,
    isBlocked: known.isBlocked,
    reply(pubkey) {
      showDestination('people');
      showPerson(pubkey);
    },
    reviewInvitations: () => showDestination('people'),
  });
  const openRelays = connectRelaySettings(page, people.account, shareRelays);
  const arrivedNodeLink = createArrivedNodeLink();
  let history: Promise<WindowHistory> | null = null;
  const openHistory = async () => {
    const { connectHistory } = await import('../history/connect-history.ts');
    return connectHistory(page, { people, known, inbox, routes: home.routes });
  };
  const showPage = part('settings', () =>
    connectSettings(page, {
      textSize: needs.textSize,
      people,
      lookups,
      known,
      inbox,
      openInboxRelays,
      extensionMessages,
      chime,
      browserNotices: desktop ? null : browserNotices,
      diagnose,
      publicRelays,
      hostedRelay,
      pairedNode,
      arrivedNodeLink,
      showDestination,
      openRelays: () => openRelays('default'),
      openHomeServers: async () =>
        (await import('../home-server/connect-dialog.tsx')).openConnectDialog(window.document, home),
      privateGroups: import.meta.env.HAS_PRIVATE_GROUPS ? connectPrivateGroups(page, people.account, known) : null,
      history() {
        history ??= openHistory().catch((error) => {
          history = null;
          throw error;
        });
        return history;
      },
    }),
  );
  const search = createSearchDialog(window.document, clock);
  const picker = createChatArtPicker({ store, clock, say: page.showStatus });
  const composer = part('message box', () => createComposer(byId('chatForm'), picker));
  const conversation = createConversationScreen({
    composer,
    search,
    picker,
    store,
    clock,
    diagnose: () => diagnose(),
    unsent: byId('outbox'),
    showLog: createLogScreen({
      viewport: byId('chatViewport'),
      log: byId('chatLog'),
      arrivals: byId('chatArrivals'),
      clock,
      ...room,
    }),
  });
  const files = part('files', () => createPageFiles(page, people.account, () => showSettingsPage('files'), home.files));
  return {
    home,
    deliver,
    onOpenRoom: notices.onOpenRoom,
    ringSound: chime,
    diagnose,
    showDestination,
    showSettingsPage,
    openNodeLink(link: string): boolean {
      const isOne = arrivedNodeLink.put(link);
      if (isOne) void showSettingsPage('homeNode');
      return isOne;
    },
    openCallRelayLink(link: string): boolean {
      const { hash = '' } = URL.parse(link) ?? {};
      const isOne = hash.startsWith(WIRREL_FRAGMENT);
      if (isOne) void pairedNode.pair(hash);
      return isOne;
    },
    openRelays,
    people,
    known,
    offers,
    inbox,
    pictures,
    composer,
    mayLoseDrafts: () => composer.mayLoseDrafts || mayLoseDrafts(),
    search,
    conversation,
    files,
    windowCall,
    mayNotify,
    publicRelays,
    hostedRelay,
    pairedNode,
    askNode,
  };
}

/** Around the pictures of those who have sent something to this program's makers. */
function donorRing({ clock, network, relays }: Page): PictureRing {
  let ring: Promise<PictureRing> | null = null;
  const needs = { ...DONATIONS, clock, load: network.fetch, openPool: () => relays.pool('default') };
  return laterPage(() => {
    ring ??= import('../zaps/donor-ring.tsx').then(({ createDonorRing }) => createDonorRing(needs));
    return ring;
  });
}

type AccountPartsNeeds = Pick<HereNeeds, 'home' | 'openRoom'> & {
  readonly lookups: LookupSettings;
  readonly pictures: PeoplePictures;
  readonly windowCall: Pick<WindowCall, 'isOn'>;
};

/** Who acts here, and what they can say about their connections. */
function accountParts(
  page: Page,
  { tab }: PageNeeds,
  { home, lookups, pictures, windowCall, openRoom }: AccountPartsNeeds,
  showSettingsPage: ShowSettingsPage,
): ActingPerson {
  const { window, clock, stage, network, relays, profileRelays, dialogs } = page;
  const menu = byId('accountHome');
  return createActingPerson({
    ...page,
    tab,
    menu,
    pictures,
    roomAtDoor: () => stage.atDoor?.access?.roomId ?? null,
    rooms: {
      get areOpen() {
        return stage.docked !== null || Boolean(stage.shown?.joined);
      },
      get isOnCall() {
        return windowCall.isOn;
      },
      async leave() {
        const { shown, docked } = stage;
        const last = shown ?? docked;
        stage.closeWhile(['joining', 'joined']);
        await stage.settled();
        return () => void (last && !stage.shown && openRoom(last));
      },
    },
    leftElsewhere: import.meta.env.HAS_PRIVATE_GROUPS
      ? async () => (await home.leftThere()) ?? leftOfGroups(page.lock, page.lockIfFree)
      : home.leftThere,
    groupKeys: import.meta.env.HAS_PRIVATE_GROUPS ? createGroupKeysAtSignOut(page.store, page.lock) : undefined,
    ownRelays: () => relays.configuration('default'),
    publicRelay: page.defaultRelays[0],
    openSocket: (url) => new WebSocket(url),
    approval: createSignerApproval({ dialogs, window }),
    openAccount: () => void showSettingsPage('account'),
    openSettings: () => void showSettingsPage('main'),
    followProfile(recordsOf, onChange) {
      const profile = createAccountProfile({
        recordsOf,
        clock,
        lookups,
        onChange,
        async cachedPhoto(address) {
          const picture = await pictures.kept(address);
          return picture && prepareLogoImage(window.document, picture);
        },
        load: network.fetch,
        isAllowed: () => network.nostr,
        openPool: () => relays.pool('account-profile', profileRelays),
      });
      window.addEventListener('online', profile.askAgain);
      lookups.listen(profile.startAnew);
      pictures.onKept(onChange);
      return profile;
    },
  });
}
