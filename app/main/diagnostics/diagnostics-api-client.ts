/*
 * Sends the requests about diagnostic sharing to the cloud service: consent reads, consent changes
 * and log uploads. They all go through `send`, which adds the access token and the device ID.
 * Consent requests share one abort controller, so `cancel` ends them together, while an upload
 * listens to its caller's signal. A consent response with a failure status is thrown as an error,
 * but an upload leaves the status to its caller.
 */
import { isRecord } from '../../../base/common/is-record';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import { type CloudRequest, sendToCloud } from '../../../base/node/cloud-request';
import { type RemoteDiagnosticsConsent, remoteDiagnosticsConsent } from './consent-record';

const CONSENT_TIMEOUT_MS = 8000;
const UPLOAD_TIMEOUT_MS = 15_000;

export class DiagnosticsApiError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
  ) {
    super(`Diagnostics request failed (${status})`);
    this.name = 'DiagnosticsApiError';
  }
}

async function errorOf(response: Response): Promise<DiagnosticsApiError> {
  // A body that isn't JSON becomes null, so the status is still reported, with the code
  // `request_failed`.
  const body: unknown = await response.json().catch(() => null);
  const codes = isRecord(body) ? [body.error_code, body.code, body.detail] : [];
  const code = codes.map(getTextOrNull).find(Boolean) ?? 'request_failed';
  return new DiagnosticsApiError(response.status, code);
}

export interface ConsentChange {
  state: 'allowed' | 'denied';
  policyVersion: string;
  /**
   * The consent controller compares this with the service's revision after a failure, and resends
   * the change only if they differ. The resent change keeps its `changeId`.
   */
  expectedRevision: number;
  changeId: string;
}

/** Reads and changes the consent to diagnostic sharing in the cloud service, and uploads the logs. */
export class DiagnosticsApiClient {
  private consentRequests = new AbortController();

  constructor(
    private readonly apiBaseUrl: string,
    private readonly fetchImpl: typeof fetch = fetch,
  ) {}

  get = (token: string, deviceId: string) => this.consent(token, deviceId, {});

  set = (token: string, deviceId: string, change: ConsentChange) =>
    this.consent(token, deviceId, {
      method: 'PUT',
      body: {
        state: change.state,
        policy_version: change.policyVersion,
        expected_revision: change.expectedRevision,
        change_id: change.changeId,
      },
    });

  cancel(): void {
    this.consentRequests.abort();
    // An aborted controller stays aborted, so without a new one every later consent request would
    // be cancelled from the start.
    this.consentRequests = new AbortController();
  }

  /** Uploads a batch of logs, and returns the response whatever its status is. */
  uploadLogs = (
    token: string,
    deviceId: string,
    body: Uint8Array,
    signal: AbortSignal,
    epoch: string,
  ): Promise<Response> =>
    this.send('/diagnostics/v1/logs', token, deviceId, {
      method: 'POST',
      body,
      headers: {
        'Content-Type': 'application/x-protobuf',
        'X-Vostrel-Diagnostics-Epoch': epoch,
      },
      timeoutMs: UPLOAD_TIMEOUT_MS,
      signal,
    });

  private async consent(
    token: string,
    deviceId: string,
    request: Pick<CloudRequest, 'method' | 'body'>,
  ): Promise<RemoteDiagnosticsConsent> {
    const response = await this.send('/diagnostics/consent', token, deviceId, {
      ...request,
      timeoutMs: CONSENT_TIMEOUT_MS,
      signal: this.consentRequests.signal,
    });
    if (!response.ok) throw await errorOf(response);
    return remoteDiagnosticsConsent.parse(await response.json());
  }

  /**
   * The token, device ID and redirect mode come after the spread, so a request can't override
   * them.
   */
  private send = (path: string, token: string, deviceId: string, request: CloudRequest) =>
    sendToCloud(
      this.apiBaseUrl,
      path,
      {
        ...request,
        accessToken: token,
        headers: { ...request.headers, 'X-Vostrel-Device-Id': deviceId },
        redirect: 'error',
      },
      this.fetchImpl,
    );
}
