import { offer } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import type { Page } from './page.ts';

/** The window at which the person acts. */
export const pageAround = offer<Person, Page>('page around a person');
