import {
  getWindowStorage,
  parseStoredList,
  readStoredText,
  writeStoredText,
} from '../services/navigation/window-storage';

/** The maximum number of stored prompts. The oldest ones are removed first. */
const MAX_PROMPTS = 50;

/** Creates a list of prompt IDs that is stored on this device, so that it survives a restart. */
function createPromptMarks(key: string) {
  const storage = () => getWindowStorage('localStorage');
  const readIds = (): string[] =>
    parseStoredList(readStoredText(storage(), key)).filter((id) => typeof id === 'string');
  const readIdsExcept = (commandId: string) => readIds().filter((id) => id !== commandId);
  const writeIds = (ids: string[]) => {
    const text = ids.length > 0 ? JSON.stringify(ids.slice(-MAX_PROMPTS)) : null;
    return writeStoredText(storage(), key, text);
  };
  return {
    list: readIds,
    has: (commandId: string) => readIds().includes(commandId),
    add: (commandId: string) => writeIds([...readIdsExcept(commandId), commandId]),
    delete: (commandId: string) => writeIds(readIdsExcept(commandId)),
  };
}

/**
 * The prompts that were sent while no AI was connected, so no AI has answered them. The chat offers to send them again
 * later.
 */
export const promptsAnsweredWithoutAi = createPromptMarks('vostrel.unheard-prompts');

/**
 * The user's prompts that were queued when the chat was last open. They are stored to detect later whether someone else
 * has removed them.
 */
export const queuedPrompts = createPromptMarks('vostrel.queued-prompts');
