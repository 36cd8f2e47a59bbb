import { createActingPerson } from '../account/acting-person.ts';
import { createGroupKeysAtSignOut } from '../account/group-keys.ts';
import { createAccountProfile } from '../account/profile/account-profile.ts';
import { createSignerApproval } from '../account/signer-approval.ts';
import { callOfWindow } from '../calls/page-parts.ts';
import { homeOfWindow } from '../home-server/page-parts.ts';
import { waysIn } from '../joining/person-parts.ts';
import { leftOfGroups } from '../mls/link/forget-guard.ts';
import { actingPerson, openSettings, personHere } from '../open/page-parts.ts';
import { lookupSettings, peoplePictures } from '../people/page-parts.ts';
import { prepareLogoImage } from '../pictures/crop.ts';
import { byId } from '../shell/page-elements.ts';
import { pageNeeds } from './create-page.ts';

/** Who acts here. The account knows nothing of the page, so what joins the two stands here. */
export const whoActs = actingPerson.by((page) => {
  const { tab, wouldLose } = pageNeeds.of(page);
  const { window, clock, stage, network, relays, profileRelays, dialogs } = page;
  const lookups = lookupSettings.of(page);
  const pictures = peoplePictures.of(page);
  const home = homeOfWindow.of(page);
  return createActingPerson({
    ...page,
    tab,
    wouldLose,
    menu: byId('accountHome'),
    pictures,
    roomAtDoor: () => stage.atDoor?.access?.roomId ?? null,
    rooms: {
      get areOpen() {
        return stage.docked !== null || Boolean(stage.shown?.joined);
      },
      get isOnCall() {
        return callOfWindow.of(page).isOn;
      },
      async leave() {
        const { shown, docked } = stage;
        const last = shown ?? docked;
        stage.closeWhile(['joining', 'joined']);
        await stage.settled();
        return () => {
          if (last && !stage.shown) waysIn.of(personHere.of(page).current).open(last.link, last.title);
        };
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
    openAccount: () => void openSettings.of(page)('account'),
    openSettings: () => void openSettings.of(page)('main'),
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
});
