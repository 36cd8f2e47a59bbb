/** The frames that the page sends one by one, and the way back. Whatever is written there has been drawn when the writing ends. */
export function portFrames(port: MessagePort) {
  let drawn = () => {};
  const frames = new ReadableStream<VideoFrame>({
    start(controller) {
      port.onmessage = ({ data }: MessageEvent<VideoFrame | null>) => {
        if (data) controller.enqueue(data);
        else drawn();
      };
    },
    pull: () => port.postMessage(null),
  });
  const out = new WritableStream<VideoFrame>({
    write: (frame) =>
      new Promise<void>((resolve) => {
        drawn = resolve;
        const sent = frame.clone();
        port.postMessage(sent, [sent]);
      }),
  });
  return { frames, out };
}
