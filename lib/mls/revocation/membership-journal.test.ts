/*
 * Writes one full journal, reads it back, and then damages single fields of the stored JSON to see
 * that reading refuses each. The journal is built once from shared ids, so that its removal,
 * observation, wrap and inbox agree with one another. Each test works on a memory turn of its own,
 * and the damaged text is put there directly, past the writer. The last test measures the space
 * that the writer holds back.
 */
import { expect, test } from 'vitest';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { InvalidVaultError } from '../custody/types.ts';
import { agreedInbox } from './agreed-inbox-fixture.ts';
import { standaloneRevocationId } from './bindings.ts';
import { type MembershipJournal, readMembershipJournal, writeMembershipJournal } from './membership-journal.ts';
import {
  ann,
  box,
  createMemoryTurn,
  id,
  kay,
  lostDevice,
  node,
  otherDevice,
  signerOf,
  T,
  WEEK,
} from './revocation-fixture.ts';
import { wrapRevocationRequest } from './send-request.ts';

/**
 * The key under which the journal lies, spelled out again here because the module keeps its own
 * private. If the two differ, the tests look in the wrong place.
 */
const JOURNAL = toHex(utf8('quendle.mls-membership.v1'));
const operation = standaloneRevocationId(ann, kay, lostDevice);
/**
 * Spread into both the request and the observation, so the two cannot drift apart.
 */
const about = { sender: ann, keeper: kay, device: lostDevice, sessions: [id(41)], boxes: [node] };
const request = { ...about, createdAt: T, expiration: T + WEEK };

const destination = {
  routeId: box.routeId,
  eventUrl: box.eventUrl,
  node,
  keeper: kay,
  permissionId: id(8),
  transmittingDevice: otherDevice,
};
const wrap = await wrapRevocationRequest(request, { signer: signerOf(1), random: () => 0.5, current: () => true });

/**
 * Has both an empty requests list and a standalone state. The writer leaves the empty list out in
 * that case, and the reader puts it back, so the journal still comes back equal.
 */
const journal: MembershipJournal = {
  version: 1,
  removals: [
    {
      operation: id(9),
      session: id(41),
      kind: 'device',
      target: id(5),
      compromised: true,
      createdAt: T,
      attempts: 3,
      failure: 'OutboxFull',
      journal: '00ff',
      request: { keeper: kay, device: lostDevice, sessions: [id(41)], boxes: [node] },
    },
  ],
  requests: [],
  standalone: {
    checkedAt: T + 100,
    observations: [
      {
        operation,
        ...about,
        observedAt: T,
        requestRevision: 2,
        publicAttempted: false,
        attempt: { revision: 2, createdAt: T, expiration: T + WEEK, confirmed: false, private: destination, wrap },
      },
    ],
  },
  inbox: agreedInbox,
};

async function storedText(): Promise<string> {
  const { turn, objects } = createMemoryTurn();
  await writeMembershipJournal(turn, journal);
  return fromUtf8(objects.get(JOURNAL) as Uint8Array);
}

test('a journal is read as it was written', async () => {
  const { turn } = createMemoryTurn();
  expect(await readMembershipJournal(turn)).toEqual({ version: 1, removals: [], requests: [] });
  await writeMembershipJournal(turn, journal);
  expect(await readMembershipJournal(turn)).toEqual(journal);
});

type Path = readonly (string | number)[];
const [OBSERVATION, PROMPT] = [
  ['standalone', 'observations', 0],
  ['inbox', 'prompts', 0],
];
const [APPROVAL, OUTCOME] = [
  [...PROMPT, 'approval'],
  [...PROMPT, 'grantOutcomes', 0],
];
const [GRANT, ROOM] = [
  [...APPROVAL, 'grants', 0],
  [...APPROVAL, 'rooms', 0],
];

// Each row changes one field of a journal that is otherwise valid. A value of undefined removes
// the field, since JSON.stringify leaves it out. The row with requests shows that even an empty
// list is refused beside a standalone state, because the reader looks for the key and not for
// entries.
test.each<[string, Path, unknown]>([
  ['an observation under another’s name', [...OBSERVATION, 'operation'], id(7)],
  ['an attempt that runs longer', [...OBSERVATION, 'attempt', 'expiration'], T + WEEK + 1],
  ['an attempt of another revision', [...OBSERVATION, 'attempt', 'revision'], 1],
  ['an attempt from the future', ['standalone', 'checkedAt'], T - 1],
  ['an address of another server', [...OBSERVATION, 'attempt', 'private', 'node'], id(7)],
  ['a request for another keeper', [...OBSERVATION, 'attempt', 'wrap', 'tags'], [['p', ann]]],
  ['earlier requests beside newer ones', ['requests'], []],
  ['a failure that is a sentence', ['removals', 0, 'failure'], 'It failed.'],
  ['an approved request without approval', APPROVAL, undefined],
  ['an approval of what still waits', [...PROMPT, 'state'], 'pending'],
  ['a request from ahead of all clocks', [...PROMPT, 'request', 'createdAt'], T + 611],
  ['a request as done whose grant nobody has ended', [...PROMPT, 'state'], 'done'],
  ['a grant under another’s name', [...GRANT, 'grantId'], 'ef'.repeat(16)],
  ['a grant on another server', [...GRANT, 'box', 'eventUrl'], 'ws://relay.example/events'],
  ['a removal of somebody else', [...ROOM, 'member', 'identity'], kay],
  ['a removal of another leaf', [...ROOM, 'member', 'leafId'], id(6)],
  ['a removal of who is still being added', [...ROOM, 'member', 'pending'], true],
  ['a grant that has run out by one clock only', [...OUTCOME, 'evidence', 'boxTime'], T + 59],
  ['a grant that never runs out as run out', [...GRANT, 'expiration'], undefined],
  ['relays of a directory that was not read', ['inbox', 'directory', 'complete'], false],
  ['what was seen after the last look', ['inbox', 'seen', 0, 'receivedAt'], T + 101],
  ['a field that nobody knows', ['note'], 'x'],
])('damaged is %s', async (_, path, value) => {
  // Parsed anew for each row, so no damage carries over to the next.
  const stored = JSON.parse(await storedText());
  // Walks to the object that holds the last step of the path. For a path of one step, such as the
  // unknown field, that is the journal itself.
  const owner = path.slice(0, -1).reduce((object, name) => object[name], stored);
  owner[path.at(-1) as string] = value;
  const { turn, objects } = createMemoryTurn();
  // writeMembershipJournal reads its own bytes back before it stores them and would refuse this
  // text, so it is stored without it.
  objects.set(JOURNAL, utf8(JSON.stringify(stored)));
  await expect(readMembershipJournal(turn)).rejects.toThrow(InvalidVaultError);
});

// Without an inbox the full 112640 bytes are held back from 1048576. Seven journals of 131072
// digits make 917504, or 1030144 with the reserve, which leaves room for the other fields. Eight
// of 125000 make 1000000, which would fit alone but comes to 1112640 with the reserve.
test('room is kept free for what the inbox will see', async () => {
  const { turn, objects } = createMemoryTurn();
  const removal = { ...journal.removals[0], failure: null } as MembershipJournal['removals'][number];
  // The digits must be even, as each repeat adds two, and may not pass 131072, the longest journal
  // the reader takes. The operations differ because the reader refuses duplicates.
  const large = (count: number, digits: number): MembershipJournal => ({
    version: 1,
    removals: Array.from({ length: count }, (_, at) => ({
      ...removal,
      operation: id(at),
      journal: 'ab'.repeat(digits / 2),
    })),
    requests: [],
  });
  await writeMembershipJournal(turn, large(7, 131_072));
  const before = objects.get(JOURNAL);
  await expect(writeMembershipJournal(turn, large(8, 125_000))).rejects.toThrow('MLS membership journal is full');
  // The same object as before, so the refused write has not touched what was stored.
  expect(objects.get(JOURNAL)).toBe(before);
});
