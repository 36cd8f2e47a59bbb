import { offer, part } from '../../../lib/flow/parts.ts';
import type { ActingPerson } from '../account/acting-person.ts';
import type { Person } from '../account/person.ts';
import type { CheckResult } from '../diagnostics/check-result.ts';
import type { RelayScope } from '../relays/relay-choices.ts';
import { createDestinations } from '../shell/destinations.tsx';
import { byId } from '../shell/page-elements.ts';
import type { Page } from './page.ts';

/** The rail, and what leads from place to place. */
export const destinations = part('places of the window', (_page: Page) =>
  createDestinations(byId('shell'), byId('railPlaces')),
);

/** Who acts at the window, and how that changes. */
export const actingPerson = offer<Page, ActingPerson>('who acts here');

/** The person whose parts have begun. While the next person's parts begin, this is still the one before. */
export const personHere = offer<Page, { readonly current: Person }>('person at the window');

/** Resolves when the person has left that page of the settings again. */
export const openSettings = offer<
  Page,
  (page: 'main' | 'account' | 'files' | 'callRelay' | 'homeNode') => Promise<void>
>('settings');

/** Shows which relays are used: those of the room on screen, unless told otherwise. */
export const openRelaySettings = offer<Page, (scope?: RelayScope) => void>('settings of relays');

/** Opens the checks of what may not work, on what was just said to have failed if anything was. */
export const diagnose = offer<Page, (finding?: CheckResult) => void>('checks of what may not work');
