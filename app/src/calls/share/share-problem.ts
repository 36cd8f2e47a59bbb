import type { QuendleDesktop } from '../../../../lib/desktop-bridge.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { Status } from '../../shell/status-line.ts';

const REFUSED_BY_SYSTEM =
  'Your computer did not allow screen sharing. On a Mac: System Settings, Privacy & Security, Screen Recording: remove Quendle with the minus button, add it back, then quit and reopen Quendle.';

/** What the person is told of a share that did not begin. Null when they know already. */
export async function shareProblem(
  error: unknown,
  desktop: Pick<QuendleDesktop, 'screenAccess'> | undefined,
): Promise<Status | null> {
  const text = messageOf(error);
  const isRefused = (error as Error | null)?.name === 'NotAllowedError';
  if (desktop && (/invalid capture constraints/i.test(text) || (isRefused && /by system/i.test(text)))) {
    console.warn('Screen share failed:', text);
    const access = await desktop.screenAccess().catch(() => 'unknown');
    return access === 'granted' ? null : { kind: 'problem', text: REFUSED_BY_SYSTEM };
  }
  // whoever has chosen nothing has no problem
  return { kind: isRefused ? 'done' : 'problem', text };
}
