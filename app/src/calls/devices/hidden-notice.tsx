import { useEffect, useState } from 'preact/hooks';
import type { CameraEffects } from '../camera/camera-effects.ts';
import { hiddenNotice } from './effect-words.ts';

/** Stands beside the call for as long as others do not see whoever believes to be seen. */
export function HiddenNotice({ camera }: { readonly camera: Pick<CameraEffects, 'report' | 'onChange'> }) {
  const read = () => camera.report && hiddenNotice(camera.report);
  const [text, setText] = useState(read);
  useEffect(() => camera.onChange(() => setText(read())), [camera]);
  return (
    text && (
      <p class="notice" role="status">
        {text}
      </p>
    )
  );
}
