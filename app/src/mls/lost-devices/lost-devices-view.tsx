import type { RevocationRecordView } from '../../../../lib/mls/revocation/request-attempts.ts';
import {
  ABOUT,
  CONNECT_SIGNER,
  NOT_CONFIRMED,
  type RetainedRequests,
  requestStatus,
  sendLabel,
  WHAT_HELPS,
  WHAT_IS_ASKED,
  whyNoRequests,
} from './lost-devices-texts.ts';

type LostDevicesProps = {
  /** Undefined until the person has looked. */
  readonly retained: RetainedRequests | undefined;
  /** Why the last request may not have gone out. */
  readonly failure: string | undefined;
  readonly canSend: boolean;
  readonly isBusy: boolean;
  check(): void;
  send(record: RevocationRecordView): void;
};

/** The person's lost devices, and the keepers who can take them out. */
export function LostDevices({ retained, failure, canSend, isBusy, check, send }: LostDevicesProps) {
  const records = retained?.state === 'active' ? retained.value : [];
  const none = whyNoRequests(retained);
  return (
    <>
      <div class="field">
        <p class="hint">{WHAT_HELPS}</p>
        <p class="hint">{ABOUT}</p>
        <button type="button" disabled={isBusy} onClick={check}>
          Check retained requests
        </button>
      </div>
      <div id="mlsWitnessRevocations" role="status">
        {(none || failure) && (
          <div class="field">
            {failure && (
              <p class="hint">
                {failure} {NOT_CONFIRMED}
              </p>
            )}
            {none && <p class="hint">{none}</p>}
          </div>
        )}
        {records.map((record) => (
          <section key={record.operation} data-mls-standalone-request={record.operation}>
            <dl class="facts">
              {factsOf(record).map(([name, keys]) => [
                <dt key={name}>{name}</dt>,
                <dd key={`${name} key`} class="key">
                  {keys}
                </dd>,
              ])}
            </dl>
            <div class="field">
              <p>{requestStatus(record)}</p>
              <p class="hint">{WHAT_IS_ASKED}</p>
              <button type="button" disabled={isBusy || !canSend} onClick={() => send(record)}>
                {sendLabel(record)}
              </button>
              {!canSend && <p class="hint">{CONNECT_SIGNER}</p>}
            </div>
          </section>
        ))}
      </div>
    </>
  );
}

const factsOf = ({ device, keeper, sessions, boxes }: RevocationRecordView) =>
  [
    ['Device', device],
    ['Keeper', keeper],
    ['Observed room hints', sessions.join(', ')],
    ['Observed box hints', boxes.join(', ')],
  ] as const;
