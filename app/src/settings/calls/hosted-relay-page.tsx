/*
 * Shows the hosted relay's panel, or nothing when the props carry no relay.
 */
import { HostedRelayPanel } from '../../call-relay-node/hosted/panel.tsx';
import type { SettingsPageProps } from '../pages.ts';

export const HostedRelayPage = ({ hostedRelay, ...props }: SettingsPageProps) =>
  hostedRelay && <HostedRelayPanel {...props} relay={hostedRelay} />;
