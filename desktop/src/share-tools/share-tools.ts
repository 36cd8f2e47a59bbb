import type { AreaCheck, CompositorCommand, Rect, RedactionState } from '../../../lib/desktop-bridge.ts';

/** The tools around a screen share that live outside the page. Each is there only where this computer offers it. */
export type ShareTools = {
  readonly area?: ShareArea;
  readonly redaction?: Redaction;
  readonly marks?: MarksOverlay;
  readonly compositor?: CompositorMarks;
};

export interface ShareArea {
  /** True while the frame that the person places around the area is open. */
  readonly open: boolean;
  state(): Rect | null;
  check(): AreaCheck;
  /** Arms the next screen share for the area under the frame; false disarms. */
  arm(on: boolean): void;
  action(action: unknown, value: unknown): void;
  close(): void;
}

export interface Redaction {
  begin(): void;
  state(): RedactionState;
  action(id: string | null, action: string, value: unknown): void;
  closeAll(): void;
}

export interface MarksOverlay {
  action(action: unknown, value: unknown): void;
  close(): void;
}

export interface CompositorMarks {
  /** True once the link runs, false when a newer start replaced this one. */
  start(kind: 'window' | 'screen', emit: (command: CompositorCommand) => void): Promise<boolean>;
  /** True once the drawing companion has read its state. */
  waitForCompanion(timeout: number): Promise<boolean>;
  render(strokes: unknown): boolean;
  stop(): Promise<void>;
}
