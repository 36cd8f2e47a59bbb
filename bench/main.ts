/*
 * Runs the measurements one after another and prints the results as tables, in which a figure
 * usually stands beside a bare counterpart or beside the same thing under a lighter load.
 * Everything is awaited at the top level, so one measurement ends before the next begins, an error
 * ends the run with the earlier tables already printed, and a new constant needs a name not yet
 * taken. `median` reduces a list of runs to one figure, `compare` prints two of these with their
 * ratio, and `difference` gives their distance instead. `--smoke` shrinks many of the counts for a
 * quick pass.
 */
import { join } from 'node:path';
import { timeArchive } from './archive.ts';
import { timeArrivingEdits } from './board-edits.ts';
import { timeSnapshots } from './board-snapshot.ts';
import { type PanningPace, timeBoardOpenings, timePanning, timeTable, type ViewTime } from './busy-board.ts';
import { type CallTime, timeCalls, weighCall } from './call.ts';
import { type CameraPace, timeCameras } from './camera.ts';
import { weighCameraCall } from './camera-call.ts';
import { timeCards } from './card.ts';
import { measureComingBack } from './coming-back.ts';
import { type CustodyTime, timeCustody } from './custody.ts';
import { timeDroppedFiles } from './dropped-file.ts';
import { timeFiles } from './files.ts';
import { timeImports } from './first-code.ts';
import { timeFolding } from './fold.ts';
import { type HelpedCallTime, timeHelpedCalls } from './helped-call.ts';
import { type HistoryTimes, timeHistorySearch } from './history.ts';
import { timeHome, timeNodeRooms } from './home.ts';
import { weighIdle } from './idle.ts';
import { timeJoins } from './join.ts';
import type { JoiningTime } from './joining.browser.ts';
import { timeJoining } from './joining.ts';
import { timeKeeping } from './keep-history.ts';
import {
  timeCardRedraws,
  timeChangedCards,
  timeListRedraws,
  timeRedraws,
  timeStageRedraws,
  timeTaskSteps,
} from './log.ts';
import { timeManyKeys } from './many-keys.ts';
import { type MessageTime, timeMessages } from './message.ts';
import { timePeople } from './people.ts';
import { timePicker } from './picker.ts';
import { type PressTime, timePresses } from './presses.ts';
import { timePrivateGroup } from './private-group.ts';
import { timePrivateMessages } from './private-message.ts';
import { timePools } from './relay-pool.ts';
import { type RelayedCallTime, timeRelayedCalls } from './relayed-call.ts';
import { timeRemovals } from './removal.ts';
import { timeRoomCards } from './room-card.ts';
import { type RoomsTimes, timeRooms } from './rooms.ts';
import { timeShares } from './share.ts';
import { timeSharing } from './sharing.ts';
import {
  inNewFolder,
  installProgram,
  measure,
  type Start,
  startBareEngine,
  startCommand,
  startProgram,
} from './start.ts';
import { type SwitchTime, timeSwitches } from './switch.ts';
import { weighVisits } from './visited-rooms.ts';

// Stops before the first measurement and not somewhere in the middle. An empty `DISPLAY` counts as
// none.
if (!process.env.DISPLAY) throw new Error('Windows need a display: node scripts/with-display.mjs npm run bench');

/** Many of each, by turns, so that a busy moment of the machine meets both. One is enough to see that it works. */
const isSmoke = process.argv.includes('--smoke');
const RUNS = isSmoke ? 1 : 7;
/** The first start of a profile writes its files, and people see the later ones. Where it is the only one, it has to do. */
const UNCOUNTED = isSmoke ? 0 : 1;
/** Nobody may write more than thirty in a minute. */
const MESSAGES = isSmoke ? 1 : 25;

/** With so many messages a conversation opens. */
const SAID = isSmoke ? 50 : 500;
/** What a room of some months holds. */
const EVENTS = isSmoke ? 500 : 10_000;
const READINGS = isSmoke ? 1 : 5;

/**
 * The middle of the sorted values: the fourth of 7, and for an even number the upper of the two
 * middle ones, so the 26th of 50. Sorting a copy leaves the caller's order alone.
 */
function median(values: readonly number[]): number {
  const middle = [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
  // An empty list gives 0 and ends here, and so does `NaN`, because the test asks for "not above
  // zero". A true median of 0 or less throws too, so every figure that comes through here has to
  // be positive.
  if (!(middle > 0)) throw new Error('Nothing was measured');
  return middle;
}

/**
 * A title takes 28 columns and each cell 14, aligned to the right. Headings that begin with a line
 * break are padded to 29 by the caller, since the break counts as a character but takes no column.
 */
function line(title: string, ...cells: readonly string[]): void {
  console.log(title.padEnd(28) + cells.map((cell) => cell.padStart(14)).join(''));
}

/**
 * Divides the first list's median by the second's, so the arguments have to follow the order of
 * the heading above. For times and sizes a ratio under 1 favours the first column; for rates such
 * as `/s` one above 1 does. The ratio is taken before rounding: 1.4 and 0.4 print as 1 and 0, with
 * 3.50 beside them.
 */
function compare(what: string, unit: string, ours: readonly number[], bare: readonly number[]): void {
  const [own, engine] = [median(ours), median(bare)];
  line(what, `${Math.round(own)} ${unit}`, `${Math.round(engine)} ${unit}`, `${(own / engine).toFixed(2)} ×`);
}

/**
 * Three cells: both figures and what the first has more, as 120 and 45 give 75. It takes numbers
 * and not lists, so with medians the last cell is the difference of medians, not the median of
 * differences. It can be negative.
 */
const difference = (own: number, other: number, digits: number) =>
  [own, other, own - other].map((time) => `${time.toFixed(digits)} ms`);

const program: Start[] = [];
const installed: Start[] = [];
const engine: Start[] = [];
// The profiles and the installed program lie in the new folder, so every start has to happen
// inside the callback.
await inNewFolder(async (folder) => {
  const executable = await installProgram(folder);
  // Eight rounds in a full run and one in a smoke run. The profile paths stay the same from round
  // to round, so that later starts meet a used profile.
  for (let run = 0; run < UNCOUNTED + RUNS; run++) {
    program.push(await measure(await startProgram(join(folder, 'own'))));
    installed.push(await measure(await startCommand(join(folder, 'installed'), executable)));
    engine.push(await measure(await startBareEngine(join(folder, 'blank'))));
  }
});

/**
 * The three lists still contain the uncounted start; it is dropped only here and in `megabytes`.
 */
const milliseconds = (starts: readonly Start[]) => starts.slice(UNCOUNTED).map((start) => start.milliseconds);
const megabytes = (starts: readonly Start[]) => starts.slice(UNCOUNTED).map((start) => start.megabytes);
line(`Median of ${RUNS}`, 'Quendle', 'bare engine', 'ratio');
compare('Start to a loaded window', 'ms', milliseconds(program), milliseconds(engine));
compare('Memory with one window', 'MB', megabytes(program), megabytes(engine));

// The program's own starts, the first column until now, become the baseline for the installed one.
line(`\nMedian of ${RUNS}`.padEnd(29), 'installed', 'with Node', 'ratio');
compare('Start to a loaded window', 'ms', milliseconds(installed), milliseconds(program));

/**
 * One run more than the heading names is asked for, and the first is cut off. Wherever `UNCOUNTED`
 * is added to a count, the same number has to be sliced from the result.
 */
const imports = (await timeImports(UNCOUNTED + RUNS)).slice(UNCOUNTED);
const [imported, unwatched] = [imports.map((time) => time.program), imports.map((time) => time.bare)];
line(`\nMedian of ${RUNS}`.padEnd(29), 'Quendle', 'empty page', 'ratio');
compare('Importing the first code', 'ms', imported, unwatched);

const ROOMS = isSmoke ? 5 : 100;
const VISITS = isSmoke ? 1 : 5;
/**
 * These visits feed the next three tables and the start in the one after them, so the figures
 * there come from the same rounds.
 */
const visits = (await timeRooms(ROOMS, UNCOUNTED + VISITS)).slice(UNCOUNTED);
const inVisits = (what: keyof RoomsTimes) => visits.map((times) => times[what]);
line(`\nMedian of ${VISITS}, ${ROOMS} rooms`.padEnd(29), 'Quendle', 'bare engine', 'ratio');
compare('Start to the first picture', 'ms', inVisits('firstPicture'), inVisits('bareEngine'));
compare('Start to the drawn list', 'ms', inVisits('list'), inVisits('bareEngine'));
line(`\nMedian of ${VISITS}, ${ROOMS} rooms`.padEnd(29), 'Quendle', 'npm, engine', 'ratio');
compare('npm start to the drawn list', 'ms', inVisits('npmStart'), inVisits('bareNpmStart'));
line(`\nMedian of ${VISITS}, ${ROOMS} rooms`.padEnd(29), 'Quendle', 'bare relay', 'ratio');
compare(`News of ${ROOMS} rooms`, 'ms', inVisits('news'), inVisits('bareNews'));
compare('Sent by the relay for it', 'kB', inVisits('newsSent'), inVisits('bareNewsSent'));

/**
 * `timeListRedraws` runs and drops a first turn by itself, so `VISITS` goes in without `UNCOUNTED`
 * and nothing is sliced. The other redraw timings and `timeJoining` work the same way.
 */
const listed = await timeListRedraws(ROOMS, VISITS);
const [full, bare] = [median(listed.long), median(listed.short)];
line(`\nMedian of ${VISITS}`.padEnd(29), `${ROOMS} rooms`, 'no room', 'more');
line('Start to the list', ...difference(median(inVisits('list')), median(inVisits('emptyList')), 0));
line('List after one message', ...difference(full, bare, 1));

const RETURNS = isSmoke ? 1 : 3;
const returns = (await measureComingBack(SAID, UNCOUNTED + RETURNS)).slice(UNCOUNTED);
const [sent, isNew] = [returns.map((back) => back.sent), returns.map((back) => back.news)];
line(`\nMedian of ${RETURNS}`.padEnd(29), 'relay sends', 'is new', 'ratio');
// The ratio says how many times over the relay sends what is new.
compare(`Back in a room of ${SAID}`, 'kB', sent, isNew);

const IDLE_ROOMS = isSmoke ? 3 : 30;
const idle = await weighIdle(IDLE_ROOMS, isSmoke ? 10 : 120);
line(`\nIdle, ${IDLE_ROOMS} rooms`.padEnd(29), 'Quendle', 'bare engine', 'ratio');
// `compare` wants lists, so a single reading goes in as a list of one, whose median is itself.
compare('Wakes a minute', '', [idle.program.wakes], [idle.bare.wakes]);
compare('Processor time a minute', 'ms', [idle.program.processor], [idle.bare.processor]);

const messages = await timeMessages(SAID, MESSAGES);
const [written, passed] = [median(messages.map((time) => time.program)), median(messages.map((time) => time.bare))];
line(`\nMedian of ${MESSAGES}`.padEnd(29), 'Quendle', 'bare relay', 'more');
line('From Send to their screen', ...difference(written, passed, 0));
// Both cases are further lines of the table above and share its columns, first without the trouble
// and then with it.
for (const isTroubled of [false, true]) {
  const times = await timePrivateMessages(MESSAGES, isTroubled);
  const [own, alone] = [median(times.map((time) => time.program)), median(times.map((time) => time.bare))];
  line(isTroubled ? 'Outside rooms, a dead relay' : 'The same outside rooms', ...difference(own, alone, 0));
}

const [MANY, FEW] = isSmoke ? [200, 20] : [2000, 20];
const people = await timePeople(MANY, FEW, READINGS);
line(`\nMedian of ${READINGS}`.padEnd(29), `${MANY} followed`, `${FEW} followed`, 'ratio');
const opening = (of: 'many' | 'few') => people.map((times) => times[of].opened);
compare('Opening People', 'ms', opening('many'), opening('few'));
// The letters of all readings go into one list, so this is the median letter and not a median of
// medians.
line('A letter of a search there', `${median(people.flatMap(({ many }) => many.letters)).toFixed(1)} ms`);

const CALLS = isSmoke ? 1 : 10;
const calls = await timeCalls(UNCOUNTED + CALLS);
/**
 * Cuts off the uncounted call itself, so `calls` must not be sliced before.
 */
const connected = (what: keyof CallTime) => calls.slice(UNCOUNTED).map((call) => call[what]);
line(`\nMedian of ${CALLS}`.padEnd(29), 'Quendle', 'bare WebRTC', 'ratio');
compare('Join call to first picture', 'ms', connected('program'), connected('bare'));

const ON_CALL = isSmoke ? 2 : 5;
const call = await weighCall(ON_CALL, isSmoke ? 1 : 30);
// Another line of the table of calls, with the same two columns, but with a share of the processor
// from a single weighing.
compare(`Quiet call of ${ON_CALL}, processor`, '%', [call.program], [call.bare]);

const relayed = await timeRelayedCalls(CALLS);
const overRelay = (whose: keyof RelayedCallTime) => relayed.map((call) => call[whose]);
line(`\nMedian of ${CALLS}, address hidden`.padEnd(29), "friend's relay", 'own relay', 'ratio');
compare('Join call to first picture', 'ms', overRelay('hosted'), overRelay('own'));

const HELPED_CALLS = isSmoke ? 1 : 5;
const helpedCalls = await timeHelpedCalls(HELPED_CALLS);
const inHelped = (whose: keyof HelpedCallTime) => helpedCalls.map((call) => call[whose]);
line(`\nMedian of ${HELPED_CALLS}, no direct way`.padEnd(29), 'by a friend', 'own relay', 'ratio');
compare('Join call to first picture', 'ms', inHelped('helped'), inHelped('turn'));

/**
 * `bare` is already taken at the top level by the room list, hence the other name. The same bare
 * call is the baseline for the plain and for the blurred one.
 */
const { plain, blurred, bare: sameCall } = await weighCameraCall(ON_CALL, isSmoke ? 1 : 30);
line(`\nOne of ${ON_CALL}, cameras on`.padEnd(29), 'Quendle', 'bare WebRTC', 'ratio');
compare('Processor', '%', [plain.processor], [sameCall.processor]);
compare('Processor, room blurred', '%', [blurred.processor], [sameCall.processor]);
compare('Memory', 'MB', [plain.megabytes], [sameCall.megabytes]);

const CAMERA_ROUNDS = isSmoke ? 1 : 3;
const cameras = await timeCameras(CAMERA_ROUNDS, isSmoke ? 1 : 10);
line(`\nMedian of ${CAMERA_ROUNDS}`.padEnd(29), 'room blurred', 'as it is', 'ratio');
/**
 * Gives both columns at once, blurred before plain. As a fixed pair it can be spread into the last
 * two arguments of `compare`; the types would not allow that with an array of unknown length.
 */
const inCameras = (what: keyof CameraPace) =>
  [cameras.map((pace) => pace.blurred[what]), cameras.map((pace) => pace.plain[what])] as const;
// More pictures are better and a longer stall is worse, so these two ratios read in opposite
// directions.
compare('Camera pictures that arrive', '/s', ...inCameras('pictures'));
compare('Longest stall of the page', 'ms', ...inCameras('stall'));

const SHARES = isSmoke ? 1 : 5;
const shares = await timeShares(SHARES, isSmoke ? 1 : 5);
line(`\nMedian of ${SHARES}`.padEnd(29), 'sent', 'captured', 'ratio');
// `kind` picks the same entry of each pace for both columns. With what was captured as the
// baseline, a ratio near 1 means that nearly as much is sent.
for (const [what, kind] of [
  ['Shared screen, box and marks', 'hidden'],
  ['Shared screen of 4K', 'large'],
] as const) {
  const [sent, captured] = [shares.map((pace) => pace[kind].sent), shares.map((pace) => pace[kind].captured)];
  compare(what, '/s', sent, captured);
}

const JOINS = isSmoke ? 1 : 10;
line(`\nMedian of ${JOINS}`.padEnd(29), 'Quendle', 'bare relay', 'ratio');
// Two sizes of room under one heading, with a full set of joins for each.
for (const members of isSmoke ? [2, 20] : [20, 200]) {
  const joins = await timeJoins(members, SAID, JOINS);
  const [entered, fetched] = [joins.map((time) => time.program), joins.map((time) => time.bare)];
  compare(`Into a room of ${members}`, 'ms', entered, fetched);
}

const switches = await timeSwitches(SAID, JOINS);
line(`\nMedian of ${JOINS}`.padEnd(29), 'the next', 'the first', 'ratio');
const inSwitches = (what: keyof SwitchTime) => switches.map((time) => time[what]);
// The first visit is the baseline, so a ratio under 1 means that the next one is faster.
compare(`Into a room of ${SAID} messages`, 'ms', inSwitches('next'), inSwitches('first'));

const KEYS = isSmoke ? 3 : 300;
/**
 * One call measures all three parts, each after many keys and with one; the loop only takes them
 * apart.
 */
const rooms = await timeManyKeys(KEYS, SAID, READINGS);
line(`\nMedian of ${READINGS}`.padEnd(29), `after ${KEYS} keys`, 'the first key', 'ratio');
for (const [what, part] of [
  [`Opening a room of ${SAID}`, 'opening'],
  ['Going back to its beginning', 'back'],
  ['Searching all of it', 'search'],
] as const) {
  const [many, one] = [rooms.map((time) => time.many[part]), rooms.map((time) => time.one[part])];
  compare(what, 'ms', many, one);
}

const VISITED = isSmoke ? 2 : 15;
const { before, after } = await weighVisits(VISITED, SAID);
line(`\n${VISITED} rooms of ${SAID}`.padEnd(29), 'all visited', 'before', 'ratio');
// The later figure goes first, so the ratio is the growth: 1.50 would mean that the visits added
// half as much again.
compare('Memory of the scripts', 'MB', [after], [before]);

const LONG = isSmoke ? 50 : 5000;
const presses = await timePresses(LONG, READINGS);
line(`\nRoom of ${LONG}`.padEnd(29), 'Quendle', 'empty page', 'more');
/**
 * Takes the medians itself and keeps one decimal, which `compare` would round away.
 */
const inPresses = (times: readonly PressTime[]) =>
  difference(median(times.map((time) => time.program)), median(times.map((time) => time.bare)), 1);
line('A letter of a message', ...inPresses(presses.letters));
line('Opening Settings', ...inPresses(presses.settings));

const FOLDS = isSmoke ? 1 : 50;
line(`\nMedian of ${FOLDS}`.padEnd(29), 'Quendle');
line('Folding a busy room', `${median(await timeFolding(FOLDS)).toFixed(1)} ms`);

const REDRAWS = isSmoke ? 1 : 50;
const redraws = await timeRedraws(EVENTS, REDRAWS);
// The 500 in the heading is `FEW` in bench/log.ts, which sets the length of the short log. The two
// have to change together.
line(`\nMedian of ${REDRAWS}`.padEnd(29), `of ${EVENTS}`, 'of 500', 'ratio');
compare('One more message in a log', 'ms', redraws.long, redraws.short);

/**
 * These counts stay the same in a smoke run, and the heading repeats them by hand.
 */
const steps = await timeTaskSteps(2000, 20, REDRAWS);
line(`\nMedian of ${REDRAWS}`.padEnd(29), 'of 2000', 'of 20', 'ratio');
// The same three cells as from `compare`, but the times keep a decimal.
line(
  'One more step of a task',
  ...[steps.long, steps.short].map((times) => `${median(times).toFixed(1)} ms`),
  `${(median(steps.long) / median(steps.short)).toFixed(2)} ×`,
);

const stages = await timeStageRedraws(25, 5, REDRAWS);
line(`\nMedian of ${REDRAWS}`.padEnd(29), 'of 25', 'of 5', 'ratio');
line(
  'Another speaker on a call',
  ...[stages.long, stages.short].map((times) => `${median(times).toFixed(1)} ms`),
  `${(median(stages.long) / median(stages.short)).toFixed(2)} ×`,
);

const OPENINGS = isSmoke ? 1 : 7;
const pickers = await timePicker(OPENINGS);
const [opened, popover] = [pickers.map((time) => time.opened), pickers.map((time) => time.bare)];
line(`\nMedian of ${OPENINGS}`.padEnd(29), 'Quendle', 'empty popover', 'more');
// The third figure is rounded after subtracting, so it can be one off from what the printed ones
// suggest: 10.4 and 5.6 print as 10 and 6, and the 4.8 between them as 5.
line(
  'The first emoji picker',
  ...[opened, popover].map((times) => `${Math.round(median(times))} ms`),
  `${Math.round(median(opened) - median(popover))} ms`,
);
// The longest of all openings, where a median would hide a single bad one.
line('Page busy at a stretch', `${Math.max(...pickers.map((time) => time.longestBusy))} ms`);
line('A letter of a search', `${median(pickers.flatMap((time) => time.keystrokes)).toFixed(1)} ms`);

const { quendle, nostrTools } = await timePools(EVENTS, READINGS);
line(`\nMedian of ${READINGS}`.padEnd(29), 'Quendle', 'nostr-tools', 'ratio');
/**
 * The type comes from the pool's readings, but this and `busyTimes` serve the snapshots below as
 * well, whose readings need the same two fields.
 */
const readTimes = (readings: typeof quendle) => readings.map((reading) => reading.milliseconds);
compare(`${EVENTS} events read, checked`, 'ms', readTimes(quendle), readTimes(nostrTools));
const busyTimes = (readings: typeof quendle) => readings.map((reading) => reading.longestBusy);
compare('Page busy at a stretch', 'ms', busyTimes(quendle), busyTimes(nostrTools));

/**
 * One size for everything further down that takes a board by its edits: snapshots, arriving edits,
 * added cards, room cards, joining and removals.
 */
const EDITS = isSmoke ? 500 : 20_000;
const snapshots = await timeSnapshots(EDITS, READINGS);
line(`\nMedian of ${READINGS}`.padEnd(29), 'Quendle', 'bare Yjs', 'ratio');
compare(`Snapshot of ${EDITS} edits`, 'ms', readTimes(snapshots.quendle), readTimes(snapshots.bare));
compare('Page busy at a stretch', 'ms', busyTimes(snapshots.quendle), busyTimes(snapshots.bare));

const [ROUNDS, ARRIVING] = isSmoke ? [1, 10] : [20, 50];
const arrival = await timeArrivingEdits(EDITS, ROUNDS, ARRIVING);
line(`\nBoard of ${EDITS} edits`.padEnd(29), 'Quendle', 'bare Yjs', 'ratio');
compare(`${ARRIVING} edits arrive`, 'ms', arrival.arriving, arrival.bare);
// A single figure that stays out of the median: the edit that comes before the measured ones.
line('The first one before them', `${Math.round(arrival.first)} ms`);

const FEW_EDITS = isSmoke ? 20 : 200;
const additions = await timeCardRedraws(EDITS, FEW_EDITS, REDRAWS);
line(`\nMedian of ${REDRAWS}`.padEnd(29), `${EDITS} edits`, `${FEW_EDITS} edits`, 'ratio');
compare('Adding a card to a board', 'ms', additions.long, additions.short);

/**
 * The views, the openings and the panning below use this number too, so their tables speak of
 * boards of one size.
 */
const CARDS = isSmoke ? 100 : 5000;
const changes = await timeChangedCards(CARDS, 50, REDRAWS);
const inMilliseconds = (times: readonly number[]) => `${median(times).toFixed(1)} ms`;
line(`\nMedian of ${REDRAWS}`.padEnd(29), `${CARDS} cards`, '50 cards', 'ratio');
line(
  'Changing a card of a board',
  ...[changes.long, changes.short].map(inMilliseconds),
  `${(median(changes.long) / median(changes.short)).toFixed(2)} ×`,
);

const views = await timeTable(CARDS, OPENINGS);
const inView = (view: keyof typeof views, what: keyof ViewTime) => views[view].map((time) => time[what]);
line(`\nBoard of ${CARDS} cards`.padEnd(29), 'its table', 'its columns', 'ratio');
// The columns are the baseline, so a ratio above 1 means that the table is slower.
compare('Opening a view', 'ms', inView('table', 'opened'), inView('columns', 'opened'));
compare('Changing a card there', 'ms', inView('table', 'changed'), inView('columns', 'changed'));

const openings = await timeBoardOpenings(CARDS, 50, OPENINGS);
line(`\nMedian of ${OPENINGS}`.padEnd(29), `${CARDS} cards`, '50 cards', 'ratio');
compare('From the list to its cards', 'ms', openings.many, openings.few);

const PANS = isSmoke ? 1 : 5;
const pans = await timePanning(CARDS, PANS, isSmoke ? 1 : 2);
line(`\nMedian of ${PANS}`.padEnd(29), `${CARDS} cards`, 'empty page', 'ratio');
const inPans = (what: keyof PanningPace) => pans.map((pace) => pace[what]);
// A rate again: 1 would be as many pictures as on an empty page, and less means that the board
// costs some.
compare('Pictures while moving there', '/s', inPans('board'), inPans('empty'));

const cards = await timeCards(MESSAGES);
const [appeared, handedOn] = [median(cards.map((time) => time.program)), median(cards.map((time) => time.bare))];
line(`\nMedian of ${MESSAGES}`.padEnd(29), 'Quendle', 'bare relay', 'more');
line('A card to their screen', ...difference(appeared, handedOn, 0));
const roomCards = await timeRoomCards(EDITS, MESSAGES);
/**
 * Gives a median at once, unlike the similar helpers that give lists, because `difference` wants
 * numbers.
 */
const inRoomCards = (what: keyof MessageTime) => median(roomCards.map((time) => time[what]));
line('On a room’s large board', ...difference(inRoomCards('program'), inRoomCards('bare'), 0));

const joinings = await timeJoining(EDITS, READINGS);
const inJoinings = (what: keyof JoiningTime) => joinings.map((time) => time[what]);
line(`\nBoard of ${EDITS} edits`.padEnd(29), 'Quendle', 'its snapshot', 'ratio');
compare('From Join to the first card', 'ms', inJoinings('card'), inJoinings('snapshot'));

const sharings = await timeSharing(READINGS);
const inSharings = (whose: keyof MessageTime) => sharings.map((time) => time[whose]);
line(`\nMedian of ${READINGS}`.padEnd(29), 'Quendle', 'bare relay', 'ratio');
compare('From Copy link to the link', 'ms', inSharings('program'), inSharings('bare'));

const REMOVALS = isSmoke ? 1 : 5;
const removals = await timeRemovals(FEW_EDITS, REMOVALS);
/**
 * Only the program's times are kept from the large board. `nextCard`, from the small one, is first
 * set against the round trips and then serves as the baseline for the large board.
 */
const onLarge = (await timeRemovals(EDITS, REMOVALS)).map((time) => time.program);
const [nextCard, trips] = [removals.map((time) => time.program), removals.map((time) => time.bare)];
line(`\nMedian of ${REMOVALS}`.padEnd(29), 'Quendle', '6 round trips', 'more');
line('From Remove to the next card', ...difference(median(nextCard), median(trips), 0));
line(`\nMedian of ${REMOVALS}`.padEnd(29), `${EDITS} edits`, `${FEW_EDITS} edits`, 'ratio');
compare('From Remove to the next card', 'ms', onLarge, nextCard);

const MESSAGES_AT_HOME = isSmoke ? 500 : 20_000;
const SEARCHES = isSmoke ? 1 : 5;
const searches = await timeHistorySearch(MESSAGES_AT_HOME, SEARCHES);
const inSearches = (what: keyof HistoryTimes) => searches.map((times) => times[what]);
line(`\nMedian of ${SEARCHES}`.padEnd(29), 'Quendle', 'bare filter', 'ratio');
compare(`Searching ${MESSAGES_AT_HOME} at home`, 'ms', inSearches('second'), inSearches('bare'));
// The worst stall over all searches, not a median.
line('The page stood still for', `${Math.round(Math.max(...inSearches('longest')))} ms`);

const NOTES = isSmoke ? 50 : 1000;
const keeping = await timeKeeping(NOTES);
// Each way runs a single time and nothing is dropped, so the two medians are just the readings
// themselves.
line('\nOnce'.padEnd(29), 'Quendle', 'bare requests', 'ratio');
compare(`Bringing ${NOTES} notes home`, 'ms', [keeping.run], [keeping.bare]);

const ENTRIES = isSmoke ? 1 : 10;
const entries = await timeNodeRooms(ENTRIES);
line(`\nMedian of ${ENTRIES}`.padEnd(29), 'on a node', 'on a relay', 'ratio');
compare('Into a room', 'ms', ...([entries.map((time) => time.onNode), entries.map((time) => time.onRelay)] as const));

const HOME = isSmoke ? { events: 100, rooms: 10, people: 3 } : { events: 2000, rooms: 100, people: 10 };
/**
 * Each reading brings three results, `moved`, `connected` and `quiet`, for the tables that follow.
 * The first move is compared with the bare relay and then becomes the baseline for the second.
 */
const atHome = await timeHome(HOME, READINGS);
const inMoves = (whose: 'first' | 'second' | 'bare') => atHome.map(({ moved }) => moved[whose]);
line(`\nMedian of ${READINGS}`.padEnd(29), 'Quendle', 'bare relay', 'ratio');
compare(`Moving ${HOME.events} events`, 'ms', inMoves('first'), inMoves('bare'));
line(`\nMedian of ${READINGS}`.padEnd(29), 'the second', 'the first', 'ratio');
compare('A device that follows', 'ms', inMoves('second'), inMoves('first'));
const inRooms = (whose: 'routed' | 'plain') => atHome.map(({ connected }) => connected[whose]);
line(`\nMedian of ${READINGS}, ${HOME.rooms} rooms`.padEnd(29), 'own relays', 'none', 'ratio');
compare('Connecting', 'ms', inRooms('routed'), inRooms('plain'));
line('\nLongest'.padEnd(29), 'Quendle');
line(
  `Page busy, quiet room of ${HOME.people}`,
  `${Math.round(Math.max(...atHome.map(({ quiet }) => quiet.longestBusy)))} ms`,
);

const GROUPS = isSmoke ? 2 : 20;
const custody = (await timeCustody(GROUPS, UNCOUNTED + READINGS)).slice(UNCOUNTED);
const inCustody = (what: keyof CustodyTime) => custody.map((times) => times[what]);
line(`\nMedian of ${READINGS}`.padEnd(29), 'Quendle', 'two writes', 'ratio');
compare(`Keys of ${GROUPS} private groups`, 'ms', inCustody('change'), inCustody('bare'));

const [IN_GROUP, STEPS] = isSmoke ? [10, 1] : [100, 50];
const groupSteps = (await timePrivateGroup(IN_GROUP, UNCOUNTED + STEPS)).slice(UNCOUNTED);
line(`\nMedian of ${STEPS}`.padEnd(29), 'Quendle', 'bare ts-mls', 'ratio');
for (const [what, kind] of [
  [`Private group of ${IN_GROUP} opened`, 'opening'],
  ['One message to it', 'message'],
] as const) {
  // Each step holds both ways of doing it, so the two columns come from the same steps.
  const times = groupSteps.map((each) => each[kind]);
  compare(
    what,
    'ms',
    times.map(({ quendle }) => quendle),
    times.map(({ bare }) => bare),
  );
}

const DROPS = isSmoke ? 1 : 5;
const MEGABYTES = isSmoke ? 1 : 100;
const drops = await timeDroppedFiles(MEGABYTES, DROPS);
line(`\nMedian of ${DROPS}`.padEnd(29), 'Quendle', 'bare', 'ratio');
const inDrops = (whose: 'program' | 'bare') => drops.map((time) => time[whose]);
compare(`${MEGABYTES} MB onto their card`, 'ms', inDrops('program'), inDrops('bare'));

const MEBIBYTES = isSmoke ? 8 : 256;
const SEALS = isSmoke ? 1 : 5;
const { times, growth } = await timeFiles(MEBIBYTES, SEALS);
line(`\nMedian of ${SEALS}`.padEnd(29), 'Quendle', 'bare AES-GCM', 'ratio');
// Sealing and opening share `times.bare` as their baseline, so their ratios can be held against
// each other.
compare(`Sealing ${MEBIBYTES} MiB`, 'ms', times.seal, times.bare);
compare(`Opening ${MEBIBYTES} MiB`, 'ms', times.open, times.bare);
/**
 * The larger growth of the two directions stands for the program.
 */
const mostGrown = Math.max(growth.seal, growth.open);
line('Growth of the page', ...[mostGrown, growth.bare].map((megabytes) => `${Math.round(megabytes)} MB`));

/** As many as the archive keeps of one conversation. */
const KEPT = isSmoke ? 1500 : 50_000;
const LOOKS = isSmoke ? 1 : 25;
const archive = await timeArchive(KEPT, LOOKS);
line(`\nMedian of ${LOOKS}`.padEnd(29), `of ${KEPT}`, 'of a few', 'ratio');
// Even a smoke run keeps 1500, so the newest 500 are only a part of what is there.
compare('Reading the newest 500', 'ms', archive.read.full, archive.read.short);
compare('Keeping one more', 'ms', archive.keep.full, archive.keep.short);
line('Removing all of it', `${Math.round(archive.removal.all)} ms`);
line('Opening another meanwhile', `${Math.round(archive.removal.other)} ms`);

// what was measured may have left a timer behind, for which nobody waits
process.exit();
