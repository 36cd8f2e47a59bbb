import { offer } from '../../../lib/flow/parts.ts';
import { privateFiles } from '../files/host.ts';
import type { Page } from '../open/page.ts';
import type { WindowHome } from './window-home.ts';

/** Stands before the page, whose relays go by its routes. */
export const homeOfWindow = offer<Page, WindowHome>('home servers');

export const filesAtHome = privateFiles.by((page) => homeOfWindow.of(page).files);
