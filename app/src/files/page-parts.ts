import { part } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';
import { actingPerson, openSettings } from '../open/page-parts.ts';
import { privateFiles } from './host.ts';
import { createPageFiles } from './page-files.ts';

/** Gives each open room its files. */
export const windowFiles = part('files', (page: Page) =>
  createPageFiles(page, actingPerson.of(page).account, () => openSettings.of(page)('files'), privateFiles.of(page)),
);
