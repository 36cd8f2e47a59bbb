/*
 * Checks the question a person answers before a relay may learn their identity, and the grant that
 * follows a yes. The fakes read one mutable `state`, so an answer can sign out, switch account or
 * leave the room while the question is open. Refusal gives false, a changed situation rejects, and
 * neither may leave a grant.
 */
import { expect, test } from 'vitest';
import type { Owner } from '../../../lib/flow/attempt.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import { createRelayAuthPrompt, type RelayAuthPromptNeeds } from './relay-auth-prompt.ts';

const A = 'wss://a.example/';
const PUBKEY = '79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798';
const NPUB = 'npub10xlxvlhemja6c4dqv22uapctqupfhlxm9h8z3k2e72q4k9hcz7vqpkge6d';

function setUp(answer: (owner: Owner) => boolean) {
  const asked: string[] = [];
  const granted: unknown[][] = [];
  const signer = { pubkey: PUBKEY, capabilities: { canSignEvents: true } };
  const state = { signedIn: true, isSame: true, inRoom: true };
  const room = { scope: 'room:x', hints: [A], current: () => state.inRoom };
  const ask = createRelayAuthPrompt({
    account: {
      // A getter, so that a later change to `signedIn` reaches a prompt that was created before
      // it.
      get current() {
        return state.signedIn ? { signer } : null;
      },
      life: { current: () => state.isSame },
    } as unknown as RelayAuthPromptNeeds['account'],
    dialogs: {
      async confirmInRoom(owner: Owner, { message }: Question) {
        asked.push(message);
        // The answer runs first, so what it changes in `state` already counts when the owner is
        // asked whether it is still current.
        return answer(owner) && owner.current();
      },
    },
    grants: { set: (...grant) => void granted.push(grant) },
    room: () => (state.inRoom ? room : null),
  });
  return { ask, asked, granted, state, signer };
}

test('a relay learns who the person is after they read what that means', async () => {
  const { ask, asked, granted, signer } = setUp(() => true);
  expect(await ask('room:x', A)).toBe(true);
  expect(await ask('default', A)).toBe(true);
  expect(asked[0]).toContain(`${A} will learn your public identity, ${NPUB}, when connecting for this room.`);
  expect(asked[1]).toContain('when connecting for default connections and account sync.');
  // The room's grant carries its relay hints; the default one has none.
  expect(granted).toEqual([
    ['room:x', A, signer, [A]],
    ['default', A, signer, undefined],
  ]);
});

test('a relay learns nothing when the person declines, or has changed the account or the room by then', async () => {
  const declined = setUp(() => false);
  expect(await declined.ask('default', A)).toBe(false);
  // The callback may use `left` because it runs only during `ask`, after the assignment.
  const left = setUp(() => {
    left.state.inRoom = false;
    return true;
  });
  await expect(left.ask('room:x', A)).rejects.toThrow('Account or room changed; choose the identity again');
  const other = setUp(() => {
    other.state.isSame = false;
    return true;
  });
  await expect(other.ask('default', A)).rejects.toThrow('Account or room changed');
  // `isSame` is still false here, so this also fixes which message wins: being signed out comes
  // before a changed account.
  other.state.signedIn = false;
  await expect(other.ask('default', A)).rejects.toThrow('Sign in to choose an authentication identity');
  expect([declined, left, other].flatMap(({ granted }) => granted)).toEqual([]);
});
