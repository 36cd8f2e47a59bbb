import { parseLogoRecord } from '../../../../lib/chat/logo-image.ts';
import { hasExactly, isHexKey, isRecord } from '../../../../lib/check.ts';
import { utf8 } from '../../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { LOGO_LABEL } from '../../../../lib/gift-wrap/layers.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { signExactly } from '../../../../lib/nostr/sign-exactly.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { isProjectRevision, isRequestId } from './definition.ts';
import { isSoundRecord, PROJECT_RECORD_KIND, type ProjectIdentity } from './signed-record.ts';

/** The picture that a project's owner gives it. */
export type ProjectLogoUpdate = {
  readonly v: 1;
  readonly op: 'logo';
  readonly project: string;
  /** `projectAuthority` of the definition for which it was made. It counts for no other. */
  readonly authority: string;
  readonly version: number;
  readonly request: string;
  /** Null takes the logo away. */
  readonly image: StillImage | null;
};

const LONGEST_LOGO_BYTES = 24_576;
const FIELDS = ['v', 'op', 'project', 'authority', 'version', 'request', 'image'];

export function parseProjectLogo(content: string): ProjectLogoUpdate | null {
  const isSmall = content.length <= LONGEST_LOGO_BYTES && utf8(content).length <= LONGEST_LOGO_BYTES;
  const value = isSmall ? parseJson(content) : null;
  if (!isRecord(value) || !hasExactly(value, FIELDS) || value.v !== 1 || value.op !== 'logo') return null;
  const { project, authority, version, request, image } = value;
  if (!isHexKey(project) || !isHexKey(authority) || !isProjectRevision(version) || !isRequestId(request)) return null;
  return image === null || parseLogoRecord(image) ? (value as ProjectLogoUpdate) : null;
}

const tagsOf = (project: string) => [
  ['d', `logo:${project}`],
  ['l', LOGO_LABEL],
];

/** Whether its project has this authority now is for the caller to tell: a logo may come before its project. */
export function readProjectLogo(event: NostrEvent): ProjectLogoUpdate | null {
  const logo = parseProjectLogo(event.content);
  return logo && isSoundRecord(event, tagsOf(logo.project)) ? logo : null;
}

/** Throws the sentence for the person. */
export async function signProjectLogo(
  identity: ProjectIdentity,
  logo: ProjectLogoUpdate,
  now: Seconds,
): Promise<NostrEvent> {
  const content = JSON.stringify(logo);
  if (!parseProjectLogo(content)) throw new Error('Invalid project logo update');
  const asked = { kind: PROJECT_RECORD_KIND, created_at: now, tags: tagsOf(logo.project), content };
  return signExactly(identity, asked, 'The signer changed or refused the project logo');
}
