import { type PersonOptions, startPerson } from './person.ts';

/** Somebody whose connections can be looked at from the page: `opened` has them all. */
export async function startCaller(options: PersonOptions) {
  const started = await startPerson(options);
  const { evaluate, close } = started;
  await evaluate(`(() => {
    globalThis.opened = [];
    globalThis.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(configuration) {
        super(configuration);
        opened.push(this);
      }
    };
  })()`);
  return {
    ...started,
    async close() {
      // on a call the program asks before it closes
      await evaluate(`document.querySelector('#leaveCall, #callDockLeave')?.click()`);
      await close();
    },
  };
}

export type Caller = Awaited<ReturnType<typeof startCaller>>;
