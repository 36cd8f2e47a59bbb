import { refusal } from './refusals.ts';

/** How the parts of an Office file find each other: each may have a list beside it, in a folder `_rels`. */
const LIST = /(^|\/)_rels\/([^/]*)\.rels$/i;
const TELLS =
  /(core|extended|custom)-properties|comment|person|people|customXml|thumbnail|printerSettings|attachedTemplate|\/authors$/i;
/** Any other link leads into the sender's own folders. */
const WEB_LINK = /^(https?|mailto):/i;

export const isRelationshipList = (part: string): boolean => LIST.test(part);

/** The part that a list belongs to; nothing for the list of the whole file. */
export const ownerOf = (list: string): string => list.replace(LIST, '$1$2');

/** Where relationships lead whose kind says that they are about the sender, whatever the parts there are called. */
export const tellingTargets = (list: Document, owner: string): string[] =>
  relationshipsIn(list)
    .filter((relationship) => !isExternal(relationship) && tells(relationship))
    .map((relationship) => targetOf(relationship, owner));

/** Takes out what leads to dropped parts and gives the ids by which the owner may still call them. */
export function dropRelationships(list: Document, owner: string, isDropped: (part: string) => boolean): Set<string> {
  const dropped = new Set<string>();
  for (const relationship of relationshipsIn(list)) {
    const external = isExternal(relationship);
    if (external && !WEB_LINK.test(relationship.getAttribute('Target') ?? '')) throw refusal('document');
    if (!tells(relationship) && (external || !isDropped(targetOf(relationship, owner)))) continue;
    dropped.add(relationship.getAttribute('Id') ?? '');
    relationship.remove();
  }
  return dropped;
}

const relationshipsIn = (list: Document): Element[] => [...list.getElementsByTagNameNS('*', 'Relationship')];

const isExternal = (relationship: Element): boolean => relationship.getAttribute('TargetMode') === 'External';

const tells = (relationship: Element): boolean => TELLS.test(relationship.getAttribute('Type') ?? '');

function targetOf(relationship: Element, owner: string): string {
  const { pathname } = new URL(relationship.getAttribute('Target') ?? '', `https://file.invalid/${owner}`);
  return decodeURIComponent(pathname.slice(1));
}
