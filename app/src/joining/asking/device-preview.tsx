import { useEffect, useRef, useState } from 'preact/hooks';
import { createDeviceTest, type DeviceTest, watchLevel } from '../../calls/devices/device-test.ts';
import { DEVICE_FAILURES } from './join-request-model.ts';

/** Shows guests their own picture and sound before they go in. Camera and microphone are off as soon as it is gone. */
export function DevicePreview({ fail }: { fail(problem: string): void }) {
  const video = useRef<HTMLVideoElement>(null);
  const [level, setLevel] = useState(0);
  const [, redraw] = useState({});
  const [{ camera, microphone }] = useState(() => {
    const onChange = () => redraw({});
    return {
      camera: createDeviceTest({
        open: () => navigator.mediaDevices.getUserMedia({ video: true }),
        use: (stream) => showIn(video.current, stream),
        onChange,
        onFailure: () => fail(DEVICE_FAILURES.camera),
      }),
      microphone: createDeviceTest({
        open: () => navigator.mediaDevices.getUserMedia({ audio: true }),
        use: (stream) => watchLevel(stream, setLevel),
        onChange,
        onFailure: () => fail(DEVICE_FAILURES.microphone),
      }),
    };
  });

  useEffect(() => {
    const page = video.current?.ownerDocument;
    const stop = () => {
      camera.stop();
      microphone.stop();
    };
    const stopWhenHidden = () => page?.hidden && stop();
    page?.addEventListener('visibilitychange', stopWhenHidden);
    return () => {
      page?.removeEventListener('visibilitychange', stopWhenHidden);
      stop();
    };
  }, []);

  return (
    <>
      <div class="device-tests">
        <DeviceButton test={camera} start="Preview camera" stop="Stop camera preview" />
        <DeviceButton test={microphone} start="Test microphone" stop="Stop microphone test" />
      </div>
      <video
        class="own-picture"
        ref={video}
        hidden={camera.state !== 'on'}
        muted
        playsInline
        aria-label="Your camera"
      />
      <meter class="own-level" hidden={microphone.state !== 'on'} value={level} aria-label="Your microphone" />
    </>
  );
}

function showIn(video: HTMLVideoElement | null, stream: MediaStream): () => void {
  if (!video) throw new Error('there is nothing to show the camera in');
  video.srcObject = stream;
  void video.play().catch(() => {}); // it was switched off again
  return () => {
    video.srcObject = null;
  };
}

type DeviceButtonProps = { readonly test: DeviceTest; readonly start: string; readonly stop: string };

const DeviceButton = ({ test, start, stop }: DeviceButtonProps) => (
  <button
    type="button"
    disabled={test.state === 'starting'}
    onClick={() => (test.state === 'on' ? test.stop() : void test.start())}
  >
    {test.state === 'on' ? stop : start}
  </button>
);
