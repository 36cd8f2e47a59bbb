import { part } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';
import { actingPerson } from '../open/page-parts.ts';
import { knownPeople } from '../people/page-parts.ts';
import { connectPrivateGroups } from './connect-groups.ts';

/** Null in builds without private groups. */
export const privateGroups = part('private groups', (page: Page) =>
  import.meta.env.HAS_PRIVATE_GROUPS
    ? connectPrivateGroups(page, actingPerson.of(page).account, knownPeople.of(page))
    : null,
);
