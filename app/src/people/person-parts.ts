/*
 * Connects a person's page with the offering of contact cards: the known people and offers of that
 * page are looked up first, then handed on while somebody is signed in.
 */
import type { Person } from '../account/person.ts';
import { whileSignedIn } from '../account/while-signed-in.ts';
import { pageAround } from '../open/person-parts.ts';
import { offerContactCards } from './cards/offer-cards.ts';
import { knownPeople, peopleOffers } from './page-parts.ts';

export function contactCards(person: Person): void {
  const page = pageAround.of(person);
  const needs = { known: knownPeople.of(page), offers: peopleOffers.of(page) };
  whileSignedIn(person, (signedIn) => offerContactCards(signedIn, page, needs));
}
