import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import { cloudApi } from './cloud/cloud-api';
import { getBackgroundCommandsApi } from './platform/main-process';

interface Chat {
  id: string;
}

const MAX_CONCURRENT_CHECKS = 4;
/**
 * The maximum number of chats that are checked for running agents. The limit is necessary because each check sends a
 * request.
 */
const MAX_CHECKED_CHATS = 20;

/** Part of the confirmation before an action that would stop running agents. */
export const RUNNING_AGENTS_WARNING = 'Running agents and their background tasks will be stopped.';

/** Returns whether a chat still has running commands or subagents, which can continue after its turn has ended. */
async function hasBackgroundWork({ id }: Chat): Promise<boolean> {
  const [tasks, agents] = await Promise.all([
    // Pass the ID for `projectPath` too: that parameter is ignored, but must not be empty.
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
 * Returns whether agents may be running in these chats. If there are too many chats to check, returns true. If the
 * check fails, returns false, because the user's action will fail for the same reason and report it.
 */
export async function mayHaveRunningAgents(chats: readonly Chat[]): Promise<boolean> {
  return chats.length > MAX_CHECKED_CHATS || hasRunningWork(chats).catch(() => false);
}
