/*
 * Polls the status of a move back to this computer until the cloud has saved the chat's work, then
 * returns the status that showed it. `isSaved` judges each status and throws for a move that was
 * rolled back or failed. The status passed in is judged first, so no request is sent if the work
 * is already saved.
 */
import { setTimeout as wait } from 'node:timers/promises';
import {
  isMoveFromCloudToComputerComplete,
  type RuntimeHandoffStatus,
} from '../../../shared/runtime-handoff';
import { callHandoffService, getHandoffApiPath, getHandoffStatus } from './call-handoff-service';
import type { HandoffAccount } from './handoff-account';

const LOCAL_SAVE_POLL_MS = 500;
/**
 * Five minutes, which at two polls per second allows at most about 600 requests.
 */
const LOCAL_SAVE_TIMEOUT_MS = 300_000;

/** Returns whether the cloud has saved the chat's work. Throws if the handoff has failed. */
function isSaved(status: RuntimeHandoffStatus): boolean {
  if (status.phase === 'resuming_local' || isMoveFromCloudToComputerComplete(status)) return true;
  if (status.phase === 'active_cloud') {
    throw new Error('Local resume was rolled back. Retry Work locally.');
  }
  if (status.phase === 'failed') {
    throw new Error(status.failure_reason || 'Could not save the cloud changes to source storage.');
  }
  return false;
}

export async function waitForGitHubSave(
  apiBaseUrl: string,
  account: HandoffAccount,
  conversationId: string,
  prepared: RuntimeHandoffStatus,
): Promise<RuntimeHandoffStatus> {
  // `performance.now()` is monotonic, so a change of the system clock can't shorten or extend the
  // wait.
  const deadline = performance.now() + LOCAL_SAVE_TIMEOUT_MS;
  let current = prepared;
  while (!isSaved(current)) {
    if (performance.now() > deadline) {
      throw new Error('Cloud source save is still in progress. Retry Work locally shortly.');
    }
    await wait(LOCAL_SAVE_POLL_MS);
    // The token is requested anew in each round instead of being kept for the whole wait.
    const answer = await callHandoffService(
      apiBaseUrl,
      `${getHandoffApiPath(conversationId)}/status`,
      {
        operation: 'Cloud workspace status request',
        accessToken: await account.token(),
      },
    );
    const status = getHandoffStatus(answer);
    if (!status) throw new Error('Could not read cloud source save status.');
    // Another handoff may have replaced this one in the meantime, and its progress says nothing
    // about the save awaited here.
    if (status.handoff_id !== prepared.handoff_id || status.direction !== 'to_local') {
      throw new Error(
        'The return operation changed while waiting. Refresh the chat before retrying.',
      );
    }
    current = status;
  }
  return current;
}
