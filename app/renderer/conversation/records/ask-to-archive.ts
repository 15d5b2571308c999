import { someAtOnce } from '../../../../base/common/some-at-once';
import { tellIfLate } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { backgroundCommands } from '../../services/platform/main-process';

const LOOKS_AT_A_TIME = 4;
/** To look at each of more chats would take longer than to answer a question. */
const MOST_LOOKS = 20;
const SOON_MS = 300;

export type Confirm = (message: string, confirmLabel: string) => Promise<boolean>;

/** What an agent has begun outlives its turn: commands in the background, and agents that work for it. */
async function hasLeftWork({ id }: Pick<Conversation, 'id'>): Promise<boolean> {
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

async function isAtWork(chats: readonly Pick<Conversation, 'id'>[]): Promise<boolean> {
  const statuses = await cloudApi.getActorStatuses(chats.map(({ id }) => id));
  if (Object.values(statuses).some(({ running }) => running)) return true;
  return (await someAtOnce(LOOKS_AT_A_TIME, chats, hasLeftWork)).includes(true);
}

async function askWhereAtWork(
  chats: readonly Pick<Conversation, 'id'>[],
  confirm: Confirm,
): Promise<boolean> {
  // Where nobody can say what runs, archiving will fail and tell why.
  const mayWork =
    chats.length > MOST_LOOKS ||
    (await tellIfLate(
      'Checking whether agents still work there…',
      isAtWork(chats).catch(() => false),
      SOON_MS,
    ));
  if (!mayWork) return true;
  const isOne = chats.length === 1;
  const [heading, them] = isOne
    ? ['Archive 1 chat?', ['this chat', 'it']]
    : [`Archive ${chats.length} chats?`, ['these chats', 'them']];
  return confirm(
    `${heading}\nThis will archive ${them[0]}. You can find ${them[1]} later in your archived chats. Agents that still work there will be stopped, and so will all that they run in the background.`,
    isOne ? 'Archive' : 'Archive all',
  );
}

const asked = new Set<string>();

/**
 * Asks where something runs, or may run, which ends with it: all else can be taken back. A second press while
 * it looks wants nothing more than the first.
 */
export async function askToArchive(
  chats: readonly Pick<Conversation, 'id'>[],
  confirm: Confirm,
): Promise<boolean> {
  const key = chats.map(({ id }) => id).join(' ');
  if (asked.has(key)) return false;
  asked.add(key);
  return askWhereAtWork(chats, confirm).finally(() => asked.delete(key));
}
