import { messageOf } from '../../../../lib/message-of.ts';
import { SIGNER_AWAY } from '../../account/sealing-signer.ts';
import { isSignerRefusal } from '../../account/signer-refusal.ts';

/** What the signer is asked for, such as to "encrypt" "your inbox copy". */
export type SignerStep = { readonly verb: 'encrypt' | 'sign'; readonly copy: string };

const TIMEOUT = /^timeout$|\bnip(46|07)-[\w-]+-timeout\b/;
const UNREACHED = /\bnip46-\w+-publish-failed\b/;

export const signerWait = ({ verb, copy }: SignerStep): string =>
  `Waiting for your signer to ${verb} ${copy}. Approve any prompt in your signer.`;

/** Why the signer did not do it, and what the person can do. */
export function signerFailure(error: unknown, { verb, copy }: SignerStep): string {
  const said = messageOf(error);
  const asked = `${verb} ${copy}`;
  if (said === SIGNER_AWAY) return said;
  if (TIMEOUT.test(said)) return `Your signer did not answer the request to ${asked}. Open or unlock it, then retry.`;
  if (UNREACHED.test(said)) {
    return `Quendle could not reach your remote signer to ${asked}. Check your connection, then retry.`;
  }
  if (isSignerRefusal(error)) {
    return `Your signer refused to ${asked}. Check Quendle’s permissions in your signer, then retry.`;
  }
  return `Quendle could not ${asked}. Check your signer and approve any prompt when you retry.`;
}

/** It gave something else than it was asked for. */
export const signerMistake = ({ verb, copy }: SignerStep): string =>
  verb === 'encrypt'
    ? `Your signer returned invalid NIP-44 encryption for ${copy}. Check that it supports NIP-44, then retry.`
    : `Your signer returned an invalid seal for ${copy}. Check the account selected in your signer, then retry.`;
