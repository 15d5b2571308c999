/*
 * Exchanges the account's access token for a token that covers one project on Vostrel Git and one
 * scope. The project ID is checked before anything is requested, and the storage must be enabled
 * and have an address before the cloud is asked. The answer counts only if it names the same
 * project and scope and hasn't expired.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { isProjectId } from '../../../../../base/common/vostrel-git-addresses';
import { sendToCloud } from '../../../../../base/node/cloud-request';
import type { ForgeCustodyCapability } from '../../../project-source/main/custody/forge-custody-client';
import type { ForgeCredential } from './source-host';

interface ForgeCredentialOptions {
  apiBaseUrl: string;
  /** Returns whether Vostrel Git is available, and its address. */
  readCustody: () => Promise<ForgeCustodyCapability>;
  /** Returns the token. Throws if another account has signed in since the handoff began. */
  getAccessToken: () => Promise<string>;
}

const TIMEOUT_MS = 90_000;

/** Requests short-lived credentials for a project on Vostrel Git. Each step of a handoff needs new ones. */
export async function readForgeCredential(
  { apiBaseUrl, readCustody, getAccessToken }: ForgeCredentialOptions,
  projectId: unknown,
  scope: 'read' | 'write',
): Promise<ForgeCredential> {
  if (!isProjectId(projectId)) throw new Error('Managed project identity is unavailable.');
  const accessToken = await getAccessToken();
  const { enabled, pushBaseUrl, certificate } = await readCustody();
  if (!enabled || !pushBaseUrl) throw new Error('Managed source storage is not configured.');
  // A failed request, an error status and an answer that isn't a record all throw in here, so the
  // one catch below gives them the same message and keeps the original error as the cause.
  const read = async (): Promise<Record<string, unknown>> => {
    const response = await sendToCloud(apiBaseUrl, '/forge/tokens', {
      method: 'POST',
      body: { project_id: projectId, scope },
      accessToken,
      redirect: 'error',
      timeoutMs: TIMEOUT_MS,
    });
    const answer: unknown = await response.json();
    if (response.ok && isRecord(answer)) return answer;
    throw new Error(`The cloud service returned HTTP status ${response.status}.`);
  };
  const answer = await read().catch((cause) => {
    throw new Error('Could not authorize managed source transfer.', { cause });
  });
  if (answer.project_id !== projectId || answer.scope !== scope) {
    throw new Error('Managed source authorization does not match this project.');
  }
  const { token, expires_at } = answer;
  // A missing or unreadable date parses to NaN, and every comparison with NaN is false, so the
  // negated `>` rejects it like a past date. A plain `<=` would let it through.
  if (typeof token !== 'string' || !(Date.parse(String(expires_at)) > Date.now())) {
    throw new Error('Managed source token expired; retry.');
  }
  return { projectId, token, baseUrl: pushBaseUrl, certificate };
}
