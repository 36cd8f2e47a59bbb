import { expect, test } from 'vitest';
import { toBase64url, utf8 } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import {
  deriveEpoch,
  deriveInvitationId,
  encodeEpochInvitation,
  encodeEpochInvitationLink,
  epochInvitation,
  parseEpochInvitationLink,
} from '../../session/kit.ts';
import { createPeople } from '../join/people-fixture.ts';
import { encodeApprovalDescriptor } from '../wire/approval-messages.ts';
import { BOARD, countingBytes, NOW } from '../wire/wire-fixture.ts';
import { joinedLinkKey } from './joined.ts';
import { openInvitation } from './read-invitation.ts';

const authoritySk = new Uint8Array(32).fill(3);
const invitation = epochInvitation(countingBytes(64), publicKeyOf(authoritySk));
const link = encodeEpochInvitationLink('https://quendle.example/j/plosket/', {
  invitation,
  relays: ['wss://relay.example/'],
});
const secret = countingBytes(0);
const roomId = deriveEpoch({ epoch: 0, secret }).id;

const welcomeAt = (now: number) =>
  encodeEpochInvitation({
    invitation,
    authoritySk,
    roomId,
    current: { epoch: 0, secret },
    app: { boardId: BOARD, created: NOW },
    now,
  });

test('links, and what is derived from them, are those of other programs', () => {
  expect(link).toHaveLength(245);
  expect(link).toMatch(/yZWxheS5leGFtcGxlLyJdfQ$/);
  expect(deriveInvitationId(parseEpochInvitationLink(link).invitation)).toBe(
    'f314c1f48a47a4557a042a372668af4748ae6e84d61c51eff374cd81b89536fa',
  );
  expect(joinedLinkKey(publicKeyOf(new Uint8Array(32).fill(1)), link)).toMatch(
    /b62252419ce24890c859916f30fdb73107f854a02c45f6a5f9986fedd4437c8f$/,
  );
});

test('a welcome opens with its link, also later and without a network', () => {
  expect(openInvitation(link, welcomeAt(NOW + 300), NOW)).toMatchObject({ boardId: BOARD, created: NOW, roomId });
  expect(() => openInvitation(link, welcomeAt(NOW + 301), NOW)).toThrow('Set the clock right');
});

test('a person without a link to a board, or with one for asking, reads that', async () => {
  const { addPerson, relays, clock } = createPeople();
  const ann = await addPerson();
  const fragment = (relay: string) =>
    toBase64url(utf8(JSON.stringify({ ...JSON.parse(atob(link.split('#')[1] ?? '')), r: [relay] })));
  for (const text of [
    'tea',
    link.replace('https', 'http'),
    `${link}x`,
    `https://quendle.example/#${fragment('ws://relay.example/')}`,
    `https://quendle.example/${'a'.repeat(1_000)}#${fragment('wss://relay.example/')}`,
  ]) {
    await expect(ann.join(text)).rejects.toThrow('This is no link to a board.');
  }
  const at = Math.floor(clock.nowMs() / 1000);
  const descriptor = { boardId: BOARD, roomId, created: at };
  relays
    .get('wss://a.example/')
    ?.take(encodeApprovalDescriptor({ invitation, authoritySecretKey: authoritySk, descriptor, at }));
  const asking = encodeEpochInvitationLink('https://quendle.example/', { invitation, relays: ['wss://a.example/'] });
  await expect(ann.join(asking)).rejects.toMatchObject({ reason: 'unsupported' });
});
