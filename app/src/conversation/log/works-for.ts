import type { AgentOwner } from '../../../../lib/room/wire/agent-owner.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import type { PersonLabel } from './person-label.ts';

/** For whom an agent speaks, and how far that is to be believed. */
export type WorksFor = { readonly text: string; readonly title: string };

const CLAIMED =
  'This signed ownership claim is historical or unbounded. Renew it with an expiry of at most 30 days to establish current ownership.';

export function worksFor({ principal, label: own, strength }: AgentOwner, label: PersonLabel): WorksFor {
  const name = setApart(label(principal));
  if (strength === 'claim') return { text: `historically claimed by ${name}`, title: CLAIMED };
  const called = own ? `calls it ${own}, and signed to say so` : 'signed to say so';
  return { text: `works for ${name}`, title: `The person it works for ${called}.` };
}
