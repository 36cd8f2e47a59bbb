import type { AreaCheck, CaptureSource, CompositorCommand, Rect, RedactionState } from '../../../lib/desktop-bridge.ts';
import type { ChildWindow } from '../shell/shell.ts';
import type { ChosenSource } from './box-geometry.ts';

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
  /** Whether the page gets what the person chose in that window. */
  captured(source: ChosenSource): Promise<boolean>;
  attach(window: ChildWindow): void;
  action(action: unknown, value: unknown): void;
  close(): void;
}

export interface Redaction {
  /** The screen or window of the present share, or null when it is not known. */
  readonly capture: CaptureSource | null;
  begin(): void;
  /** Gives the state. After the first answer, the page may open boxes. */
  state(): Promise<RedactionState>;
  captured(source: ChosenSource): Promise<void>;
  attach(window: ChildWindow, id: string): void;
  action(id: string | null, action: string, value: unknown): void;
  closeAll(): void;
}

export interface MarksOverlay {
  /** Takes over the window on which the page draws, over the shared window or screen. */
  attach(window: ChildWindow): void;
  attachTools(window: ChildWindow): void;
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
