import { toHex } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import type { ProjectReference } from './definition.ts';

/** What somebody asked for, so that the same request can be told from another one under its name. Never sent. */
export const intentDigest = (value: unknown): string => toHex(sha256(JSON.stringify(value)));

export const changeIntent = (
  { owner, project }: ProjectReference,
  op: 'snapshot' | 'follow',
  value: unknown,
  parents: readonly string[],
): string => intentDigest({ owner, project, op, value, parents: [...parents].sort() });
