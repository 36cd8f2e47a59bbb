/**
 * The camera's frames where the page has to send them one by one, and the way back. In both directions a frame is answered by null:
 * this worker asks for the next one with it, and the page says that it has drawn what came back.
 */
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
        const sent = frame.clone(); // the writer closes its own
        port.postMessage(sent, [sent]);
      }),
  });
  return { frames, out };
}
