/*
 * Checks that relay settings survive the trip through the form's fields and back, and that a
 * refusal names the fields it concerns.
 */
import { expect, test } from 'vitest';
import { messageOf } from '../../../../lib/message-of.ts';
import { type RelayFields, readRelayFields, refusedFields, writeRelayFields } from './relay-server-form.ts';

const RELAY = { addresses: 'turn:a.example', username: 'ann', password: 'secret' };
const NOTHING = writeRelayFields(null);

/**
 * Lays the changes over a complete primary relay with an empty standby. Input that is accepted
 * gives an empty list, so an expected refusal that never comes fails the comparison.
 */
function refused(changes: Partial<RelayFields>): readonly string[] {
  const fields = { ...NOTHING, ...RELAY, ...changes };
  try {
    readRelayFields(fields);
    return [];
  } catch (error) {
    return refusedFields(messageOf(error), fields);
  }
}

test('what is written into the form is read out of it again', () => {
  const standby = { standbyAddresses: 'turn:b.example, turns:b.example', standbyUsername: 'b', standbyPassword: 'b' };
  const fields = { ...RELAY, ...standby };
  expect(writeRelayFields(readRelayFields(fields))).toEqual(fields);
  expect(readRelayFields(NOTHING)).toBeNull();
});

test('a refusal points at the fields that it is about', () => {
  expect(refused({ password: '' })).toEqual(['addresses', 'username', 'password']);
  expect(refused({ addresses: 'a.example' })).toEqual(['addresses']);
  // One standby field is enough to bring the standby's three fields in beside the primary's three.
  expect(refused({ standbyUsername: 'b' })).toHaveLength(6);
  const same = { standbyAddresses: RELAY.addresses, standbyUsername: 'b', standbyPassword: 'b' };
  // Both logins are complete here, so only the address fields are at fault.
  expect(refused(same)).toEqual(['addresses', 'standbyAddresses']);
});
