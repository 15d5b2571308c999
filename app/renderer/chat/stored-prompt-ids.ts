import {
  getWindowStorage,
  parseStoredList,
  readStoredText,
  writeStoredText,
} from '../services/navigation/window-storage';

/** The maximum number of stored prompts. The oldest ones are removed first. */
const MAX_PROMPTS = 50;

/** Creates a stored list of prompt IDs. It is kept after a restart. */
function createPromptMarks(key: string) {
  const list = (): string[] =>
    parseStoredList(readStoredText(getWindowStorage('localStorage'), key)).filter(
      (id) => typeof id === 'string',
    );
  const others = (commandId: string) => list().filter((id) => id !== commandId);
  const store = (ids: string[]) =>
    writeStoredText(
      getWindowStorage('localStorage'),
      key,
      ids.length > 0 ? JSON.stringify(ids.slice(-MAX_PROMPTS)) : null,
    );
  return {
    list,
    has: (commandId: string) => list().includes(commandId),
    add: (commandId: string) => store([...others(commandId), commandId]),
    delete: (commandId: string) => store(others(commandId)),
  };
}

/** Prompts that no AI has read. They are kept, because the user may connect an AI provider days later. */
export const promptsUnreadByAi = createPromptMarks('vostrel.unheard-prompts');

/** The user's prompts that were in the queue when the chat was last open. */
export const queuedPrompts = createPromptMarks('vostrel.queued-prompts');
