import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import { cloudApi } from './cloud/cloud-api';
import { backgroundCommands } from './platform/main-process';

interface Chat {
  id: string;
}

const LOOKS_AT_A_TIME = 4;
/** To look at each of more chats would take longer than to answer a question. */
const MOST_LOOKS = 20;

/** For questions about chats that may be at work. */
export const WORK_ENDS =
  'Agents that still work there will be stopped, and so will all that they run in the background.';

/** What an agent has begun outlives its turn: commands in the background, and agents that work for it. */
async function hasLeftWork({ id }: Chat): Promise<boolean> {
  const [tasks, agents] = await Promise.all([
    // Any path will do: the runtime finds commands by their chat.
    backgroundCommands()?.listBackgroundTasks?.(id, id),
    cloudApi.listDelegations(id),
  ]);
  return (
    (tasks?.tasks.some(({ status }) => status === 'running') ?? false) ||
    agents.delegations.some(({ status }) => status === 'running' || status === 'queued')
  );
}

async function areAtWork(chats: readonly Chat[]): Promise<boolean> {
  const statuses = await cloudApi.getActorStatuses(chats.map(({ id }) => id));
  if (Object.values(statuses).some(({ running }) => running)) return true;
  return (await mapWithConcurrency(LOOKS_AT_A_TIME, chats, hasLeftWork)).includes(true);
}

/** Where nobody can say what runs, what would end it will fail and tell why. */
export async function mayBeAtWork(chats: readonly Chat[]): Promise<boolean> {
  return chats.length > MOST_LOOKS || areAtWork(chats).catch(() => false);
}
