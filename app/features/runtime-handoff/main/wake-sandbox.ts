/*
 * Sends one wake request and, unless the answer already reports readiness, polls the sandbox's
 * activity until it is ready, can't resume or the deadline passes. Both kinds of request go
 * through `control`, which turns a failed answer into an error.
 */
import { setTimeout as wait } from 'node:timers/promises';
import {
  CLOUD_WAKE,
  type CloudActivity,
  getReasonWhyCloudSandboxCannotResume,
} from '../../../shared/runtime-handoff';
import { callHandoffService, getHandoffApiPath } from './call-handoff-service';
import type { HandoffAccount } from './handoff-account';

const TIMEOUT_MS = 120_000;

/** Resumes a paused sandbox, which must be running to save its work, and waits until it is ready. */
export async function wakeSandbox(
  apiBaseUrl: string,
  account: HandoffAccount,
  conversationId: string,
): Promise<void> {
  const control = async (method: 'GET' | 'POST', route: string): Promise<CloudActivity> => {
    const path = `${getHandoffApiPath(conversationId)}/${route}`;
    const { ok, status, body } = await callHandoffService(apiBaseUrl, path, {
      operation: 'Starting the cloud workspace',
      accessToken: await account.token('Authentication is required for the cloud workspace.'),
      method,
      redirect: 'error',
      timeoutMs: TIMEOUT_MS,
    });
    if (ok && body) return body;
    // The body can be missing or have another shape, so `detail` is used just when it is a string.
    // Otherwise the message names the HTTP status.
    const said = typeof body?.detail === 'string' ? body.detail : null;
    throw new Error(said ?? `Cloud transfer request failed (${status}).`);
  };

  if ((await control('POST', 'wake')).ready === true) return;
  const deadline = performance.now() + CLOUD_WAKE.deadlineMs;
  let delay = CLOUD_WAKE.firstDelayMs;
  // The deadline is checked before a poll and not during it, so the last request may finish later.
  while (performance.now() < deadline) {
    const activity = await control('GET', 'activity');
    const reason = getReasonWhyCloudSandboxCannotResume(activity);
    if (reason) throw new Error(reason);
    if (activity.ready === true) return;
    await wait(delay);
    // The pause doubles up to a limit. For example, a first delay of 1 s and a limit of 5 s would
    // give 1, 2, 4, 5, 5 s.
    delay = Math.min(delay * 2, CLOUD_WAKE.longestDelayMs);
  }
  throw new Error(
    'The Daytona workspace is still starting. Retry shortly; your files are retained.',
  );
}
