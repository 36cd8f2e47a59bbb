/*
 * Pins key derivation in three ways: exact outputs for fixed secrets, distinct outputs for
 * distinct purposes, and the limits at which input is refused or still accepted. The secrets are
 * plain counting bytes, so that another implementation can rebuild them. `room` and `epoch1` are
 * derived once and shared by the tests below, so a test must not change their key bytes.
 */
import { describe, expect, it } from 'vitest';
import { toHex } from '../crypto/bytes.ts';
import {
  deriveChannel,
  deriveEpoch,
  deriveEpochRequestKey,
  deriveMediaKey,
  deriveMemberEpochRequestKey,
  deriveRoom,
  deriveScoped,
  epochCommitment,
  type ScopeKey,
} from './room-keys.ts';

const countingFrom = (first: number) => Uint8Array.from({ length: 32 }, (_, index) => first + index);
const roomSecret = countingFrom(0);
/**
 * Epoch 0 goes through `deriveRoom`, so this holds the room's own id and key.
 */
const room = deriveEpoch({ secret: roomSecret, epoch: 0 });
const epoch1 = deriveEpoch({ secret: countingFrom(32), epoch: 1 });
/**
 * Turns the key into hex, so that a failed comparison shows text that can be set against the
 * expected strings.
 */
const pair = ({ id, key }: ScopeKey) => [id, toHex(key)];

/** These values were computed with other libraries. A change here locks people out of their rooms. */
describe('derived keys never change', () => {
  // `deriveScoped` accepts this because the part after `v1/` may itself contain slashes. It then
  // appends `/id` and `/key`, so one label gives two independent values.
  const SIGNER_LABEL = `plosket/v1/board/${'ab'.repeat(32)}/signer`;

  // The rows are derived while the tests are being collected. A derivation that throws here
  // therefore fails the whole file and not one row.
  it.each([
    [
      'room',
      pair(room),
      'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb',
      '2afd0337f148bbabaa2c863887af86162f7c1de1915b999b303edccceb82b7f5',
    ],
    [
      'epoch 1',
      pair(epoch1),
      '013215e51f7fb386ce4090611909bc3140a9bb626f79568eea144c208f68442a',
      '15be5675763773297fcd93a23d373f78be4080c28d04349141a9787ab0b6938e',
    ],
    [
      'channel of the room',
      pair(deriveChannel(room, 'control')),
      'dfb60fc00c24b919bfecc68ce88313cf05a5555c0e740e17837ba03e9dad6a25',
      '4b491b872db644dc0078d7ce2d4484face0764e585d7d6d169b7787c6b4fabd3',
    ],
    [
      'channel of epoch 1',
      pair(deriveChannel(epoch1, 'control')),
      'f61c34e58c49319171ae83b2859cd8604a882227bd06d59a174a3ada35d35fc3',
      'df713ba42885f8969a4f8515fe683bed0c24437841649988d21a8eb540e2e5ba',
    ],
    [
      'application scope',
      pair(deriveScoped(epoch1, SIGNER_LABEL)),
      '1da207a54b52c215854007928e03ed94b60500ef9fda5820fd62a86a2d3d9894',
      'e3de744add83886b3ed942705bca2ebd81a4632e7d728bf3285194abb5ecffb7',
    ],
  ])('%s', (_name, derived, id, key) => expect(derived).toEqual([id, key]));

  it('derives the keys of calls and epoch requests', () => {
    // Without a device this is the media key that all senders share.
    expect(toHex(deriveMediaKey(epoch1.key))).toBe('d99546fb023dec9d6f36c342778f3caa7d229cf1c591df4371b61cfa4e17c3bc');
    expect(toHex(deriveEpochRequestKey(room.key))).toBe(
      'cb93dd471d93aa6e8ea85b406d57e95cd57c7c3d3d3b4ee4761ce63e18f6bb16',
    );
  });
});

describe('keys for different purposes differ', () => {
  it('keys differ by epoch, channel, device and room', () => {
    const device = 'ab'.repeat(32);
    // The same bytes as the secret of `epoch1`. Epoch 2 below thus differs from it only by the
    // number in the label, which proves that the number counts.
    const secret = countingFrom(32);
    // `control` and `Control` are both listed because channel names are case-sensitive, unlike
    // device keys and room ids.
    const keys = [
      room.key,
      epoch1.key,
      deriveEpoch({ secret, epoch: 2 }).key,
      deriveChannel(room, 'control').key,
      deriveChannel(room, 'Control').key,
      deriveMediaKey(room.key),
      deriveMediaKey(room.key, device),
      deriveMediaKey(room.key, 'cd'.repeat(32)),
      deriveEpochRequestKey(room.key),
      deriveMemberEpochRequestKey(room.key),
    ].map(toHex);
    // A set compares byte arrays by reference, so two equal keys would pass unnoticed if they were
    // not hex strings by now.
    expect(new Set(keys).size).toBe(keys.length);
    // The device is lower-cased before it enters the label. Otherwise two spellings of one device
    // would give two media keys.
    expect(deriveMediaKey(room.key, device.toUpperCase())).toEqual(deriveMediaKey(room.key, device));

    const otherRoom = '01'.repeat(32);
    // The room id is part of the committed text, so the same secret and epoch give another
    // commitment in another room.
    expect(epochCommitment(room.id, 1, secret)).not.toBe(epochCommitment(otherRoom, 1, secret));
    expect(epochCommitment(room.id.toUpperCase(), 1, secret)).toBe(epochCommitment(room.id, 1, secret));
  });

  it('the channel without a name has the room’s id, and a copy of its key that may be wiped', () => {
    const channel = deriveChannel(room);
    expect(pair(channel)).toEqual(pair(room));
    // If `deriveChannel` returned the room's own array, this would also zero `room.key`, and the
    // comparison with a fresh derivation would fail.
    channel.key.fill(0);
    expect(room.key).toEqual(deriveRoom(roomSecret).roomKey);
  });
});

// Each call is wrapped in a function so that it throws inside `expect`. `toThrow` looks for the
// text anywhere in the message, so a beginning is enough. In `secret before epoch` both arguments
// are bad, and the message shows that the secret is checked first. The label in `our own label`
// has a valid form, so only its prefix gets it refused.
it.each([
  ['short room secret', () => deriveRoom(new Uint8Array(31)), 'room secret must be 32 bytes'],
  [
    'secret before epoch',
    () => deriveEpoch({ secret: new Uint8Array(31), epoch: -1 }),
    'epoch secret must be 32 bytes',
  ],
  [
    'epoch too high',
    () => deriveEpoch({ secret: roomSecret, epoch: 1_000_001 }),
    'epoch must be a small non-negative integer',
  ],
  [
    'half an epoch',
    () => deriveEpoch({ secret: roomSecret, epoch: 1.5 }),
    'epoch must be a small non-negative integer',
  ],
  ['empty channel name', () => deriveChannel(room, ''), 'channel name out of range'],
  ['long channel name', () => deriveChannel(room, 'a'.repeat(65)), 'channel name out of range'],
  ['short device', () => deriveMediaKey(room.key, 'a'.repeat(63)), 'sender device must be a 32-byte hex pubkey'],
  ['our own label', () => deriveScoped(room, 'quendle/v1/room-key'), 'a scoped label may not start with'],
  ['label without purpose', () => deriveScoped(room, 'plosket/v1/'), 'scoped label must match'],
  ['commitment of epoch 0', () => epochCommitment(room.id, 0, roomSecret), 'only an epoch after 0 has a commitment'],
])('refuses: %s', (_name, derive, message) => expect(derive).toThrow(message));

// Both limits are inclusive: 1,000,000 and 64 pass here, while 1,000,001 and 65 are refused above.
it('accepts the highest epoch and the longest channel name', () => {
  expect(deriveEpoch({ secret: roomSecret, epoch: 1_000_000 }).epoch).toBe(1_000_000);
  expect(deriveChannel(room, 'a'.repeat(64)).key).toHaveLength(32);
});
