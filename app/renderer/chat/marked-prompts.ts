import {
  parseStoredList,
  readStored,
  windowStorage,
  writeStored,
} from '../services/navigation/window-storage';

/** Of more than these the newest are remembered. */
const MOST = 50;

/** Remembers prompts by their ids, also over a restart. */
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
      ids.length > 0 ? JSON.stringify(ids.slice(-MOST)) : null,
    );
  return {
    list,
    has: (commandId: string) => list().includes(commandId),
    add: (commandId: string) => store([...others(commandId), commandId]),
    delete: (commandId: string) => store(others(commandId)),
  };
}

/** Prompts that no AI has read. A provider may be connected days later. */
export const unheardPrompts = createPromptMarks('vostrel.unheard-prompts');

/** The user's own prompts that were last seen in a queue. */
export const queuedPrompts = createPromptMarks('vostrel.queued-prompts');
