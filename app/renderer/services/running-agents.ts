import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import { cloudApi } from './cloud/cloud-api';
import { getBackgroundCommandsApi } from './platform/main-process';

interface Chat {
  id: string;
}

const MAX_CONCURRENT_CHECKS = 4;
/** The maximum number of chats that are checked for running agents, because each check takes a request. */
const MAX_CHECKED_CHATS = 20;

/** Part of the confirmation before an action that would stop running agents. */
export const RUNNING_AGENTS_WARNING = 'Running agents and their background tasks will be stopped.';

/** Returns whether commands in the background or subagents of a chat are still running after its turn has ended. */
async function hasBackgroundWork({ id }: Chat): Promise<boolean> {
  const [tasks, agents] = await Promise.all([
    // The first argument should be a path, but the agent runtime finds the commands by the chat's ID alone.
    getBackgroundCommandsApi()?.listBackgroundTasks?.(id, id),
    cloudApi.listDelegations(id),
  ]);
  return (
    (tasks?.tasks.some(({ status }) => status === 'running') ?? false) ||
    agents.delegations.some(({ status }) => status === 'running' || status === 'queued')
  );
}

async function hasRunningWork(chats: readonly Chat[]): Promise<boolean> {
  const statuses = await cloudApi.getActorStatuses(chats.map(({ id }) => id));
  if (Object.values(statuses).some(({ running }) => running)) return true;
  return (await mapWithConcurrency(MAX_CONCURRENT_CHECKS, chats, hasBackgroundWork)).includes(true);
}

/**
 * Returns whether agents may be running in these chats. Returns true if there are too many chats to check. Returns
 * false if the check fails, because the user's action then fails, too, and reports the reason.
 */
export async function mayHaveRunningAgents(chats: readonly Chat[]): Promise<boolean> {
  return chats.length > MAX_CHECKED_CHATS || hasRunningWork(chats).catch(() => false);
}
