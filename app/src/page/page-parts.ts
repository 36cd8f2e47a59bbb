import type { Part } from '../../../lib/flow/parts.ts';
import { hostedRelay, nodeRequests, pairedRelay } from '../call-relay-node/page-parts.ts';
import { callOfWindow, publicCallRelays } from '../calls/page-parts.ts';
import { chatArtPicker, conversationScreen, conversationSearch, messageBox } from '../conversation/page-parts.ts';
import { windowFiles } from '../files/page-parts.ts';
import { nostrHistory } from '../history/page-parts.ts';
import { filesAtHome } from '../home-server/page-parts.ts';
import { invitationsInInbox } from '../invitations/page-parts.ts';
import { whoElseReads } from '../joining/page-parts.ts';
import { privateGroups } from '../mls/page-parts.ts';
import { chime, deliverNotices, mayNotify, systemNotices } from '../notifications/page-parts.ts';
import type { Page } from '../open/page.ts';
import { destinations } from '../open/page-parts.ts';
import {
  extensionMessages,
  knownPeople,
  lookupSettings,
  peopleInbox,
  peopleOffers,
  peopleOnScreen,
  peoplePictures,
} from '../people/page-parts.ts';
import { readingNow } from '../room/conversations/page-parts.ts';
import { relaySettings } from '../room/facts/page-parts.ts';
import { commandsOnScreen } from '../room/page-parts.ts';
import { arrivedNodeLink, relayInRail, settings } from '../settings/page-parts.ts';
import { ringOfDonors } from '../zaps/page-parts.ts';
import { whoActs } from './account-part.ts';
import { checks } from './diagnostics-part.ts';

/** Everything that the window has once, whoever acts in it. A new subject adds a line. */
export const PAGE_PARTS: readonly Part<Page>[] = [
  chime,
  systemNotices,
  mayNotify,
  deliverNotices,
  callOfWindow,
  destinations,
  whoActs,
  checks,
  publicCallRelays,
  nodeRequests,
  pairedRelay,
  hostedRelay,
  lookupSettings,
  ringOfDonors,
  peoplePictures,
  peopleOffers,
  knownPeople,
  peopleInbox,
  peopleOnScreen,
  extensionMessages,
  invitationsInInbox,
  commandsOnScreen,
  relaySettings,
  privateGroups,
  nostrHistory,
  settings,
  arrivedNodeLink,
  relayInRail,
  conversationSearch,
  chatArtPicker,
  messageBox,
  whoElseReads,
  conversationScreen,
  readingNow,
  filesAtHome,
  windowFiles,
];
