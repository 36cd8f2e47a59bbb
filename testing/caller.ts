import { type PersonOptions, startPerson } from './person.ts';
import type { Program } from './program.ts';

/** Starts a person whose connections can be looked at from the page: `opened` has them all. */
export async function startCaller(options: PersonOptions) {
  const started = await startPerson(options);
  await started.evaluate(`(() => {
    globalThis.opened = [];
    globalThis.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(configuration) {
        super(configuration);
        opened.push(this);
      }
    };
  })()`);
  return { ...started, close: () => leaveAndClose(started) };
}

/** On a call the program asks before it closes. */
export async function leaveAndClose({ evaluate, close }: Pick<Program, 'evaluate' | 'close'>): Promise<void> {
  await evaluate(`document.querySelector('#leaveCall, #callDockLeave')?.click()`);
  await evaluate('quendleDesktop.screenAccess()'); // answered after it has heard that the call is over
  await close();
}

export type Caller = Awaited<ReturnType<typeof startCaller>>;

/** Ann starts a room and a call, and Ben joins both. */
export async function callEachOther(ann: Caller, ben: Caller): Promise<void> {
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  await ann.sees('On the call with Ben.');
}
