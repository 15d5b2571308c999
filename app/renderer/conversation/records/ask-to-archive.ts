import { tellIfLate } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { mayBeAtWork, WORK_ENDS } from '../../services/work-under-way';

const SOON_MS = 300;

export type Confirm = (message: string, confirmLabel: string) => Promise<boolean>;

interface Wish {
  /** The user knows that he ends what runs there. */
  endsWork: boolean;
}

async function askWhereAtWork(
  chats: readonly Pick<Conversation, 'id'>[],
  confirm: Confirm,
): Promise<Wish | null> {
  const looking = 'Checking whether agents still work there…';
  if (!(await tellIfLate(looking, mayBeAtWork(chats), SOON_MS))) return { endsWork: false };
  const isOne = chats.length === 1;
  const [heading, them] = isOne
    ? ['Archive 1 chat?', ['this chat', 'it']]
    : [`Archive ${chats.length} chats?`, ['these chats', 'them']];
  const isWanted = await confirm(
    `${heading}\nThis will archive ${them[0]}. You can find ${them[1]} later in your archived chats. ${WORK_ENDS}`,
    isOne ? 'Archive' : 'Archive all',
  );
  return isWanted ? { endsWork: true } : null;
}

/** Whoever has written there since he was asked wants an answer. */
export const mayStillArchive = async ({ endsWork }: Wish, id: string): Promise<boolean> =>
  endsWork || !(await mayBeAtWork([{ id }]));

const asked = new Set<string>();

/**
 * Asks where something runs, or may run, which ends with it: all else can be taken back. A second press while
 * it looks wants nothing more than the first. Null where the chats stay.
 */
export async function askToArchive(
  chats: readonly Pick<Conversation, 'id'>[],
  confirm: Confirm,
): Promise<Wish | null> {
  const key = chats.map(({ id }) => id).join(' ');
  if (asked.has(key)) return null;
  asked.add(key);
  return askWhereAtWork(chats, confirm).finally(() => asked.delete(key));
}
