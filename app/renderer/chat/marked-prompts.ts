import {
  parseStoredList,
  readStored,
  windowStorage,
  writeStored,
} from '../services/navigation/window-storage';

/** The maximum number of stored prompts. The oldest ones are removed first. */
const MAX_PROMPTS = 50;

/** Creates a list of prompt IDs that is stored permanently. */
function createPromptMarks(key: string) {
  const list = (): string[] =>
    parseStoredList(readStored(windowStorage('localStorage'), key)).filter(
      (id) => typeof id === 'string',
    );
  const others = (commandId: string) => list().filter((id) => id !== commandId);
  const store = (ids: string[]) =>
    writeStored(
      windowStorage('localStorage'),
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

/** The prompts that no AI has read. The user may connect a provider days later. */
export const unheardPrompts = createPromptMarks('vostrel.unheard-prompts');

/** The user's prompts that were in a queue when they were last seen. */
export const queuedPrompts = createPromptMarks('vostrel.queued-prompts');
