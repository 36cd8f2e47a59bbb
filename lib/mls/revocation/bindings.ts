import { isHexKey } from '../../check.ts';
import { concatBytes, fromHex, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';

/** Names that are derived from what they stand for, so that no sender can hand in a request, removal or grant under another one's name. */

/** The name of a person's request to a keeper about one of their lost devices. */
export const standaloneRevocationId = (sender: string, keeper: string, device: string): string =>
  bindingOf(
    'quendle/qmls-standalone-revocation/v1',
    [sender, keeper, device],
    'Invalid standalone revocation binding.',
  );

/** The name of the removal of one leaf that a keeper has approved. `operation` is that of the request. */
export const keeperRemovalId = (operation: string, session: string, leafId: string): string =>
  bindingOf('quendle/qmls-keeper-request-removal/v1', [operation, session, leafId], 'Invalid keeper removal binding.');

/** The name of a device's permission to use a home box. */
export const memberGrantReference = (box: string, device: string): string =>
  bindingOf('quendle/qmls-member-grant/v1', [box, device], 'Invalid QMLS member grant reference.');

/** The scope under which a home box keeps the grants of one device. */
export const grantScope = (device: string): string =>
  bindingOf('QMLS/1 box grant', [device], 'Invalid QMLS grant device.');

function bindingOf(label: string, keys: readonly string[], refusal: string): string {
  if (!keys.every(isHexKey)) throw new Error(refusal);
  return hashed(label, keys.join(''));
}

/** The name of one of the grants that a keeper has made. Grant ids have 16 bytes. */
export const removalGrantReference = (node: string, grantId: string): string =>
  hashed('quendle/qmls-removal-grant/v1', node + grantId);

const hashed = (label: string, hex: string): string => toHex(sha256(concatBytes(utf8(label), fromHex(hex))));
