import type { MetInRoom } from './pane/host.ts';

/** Says how the person knows a stranger who turns to them, such as "Jonas in Summer at the lake". */
export const MetLine = ({ met }: { readonly met: MetInRoom | null | undefined }) =>
  met ? (
    <p class="hint">
      <span dir="auto">{met.name}</span> in <span dir="auto">{met.room}</span>
    </p>
  ) : null;
