import {
  parseStoredList,
  readStored,
  windowStorage,
  writeStored,
} from '../services/navigation/window-storage';

const KEY = 'vostrel.unheard-prompts';
/** Of more than these the newest are remembered. */
const MOST = 50;

const stored = (): string[] =>
  parseStoredList(readStored(windowStorage('localStorage'), KEY)).filter(
    (id) => typeof id === 'string',
  );

const others = (commandId: string) => stored().filter((id) => id !== commandId);
const store = (ids: string[]) =>
  writeStored(
    windowStorage('localStorage'),
    KEY,
    ids.length > 0 ? JSON.stringify(ids.slice(-MOST)) : null,
  );

/** Prompts that no AI has read. A provider may be connected days later. */
export const unheardPrompts = {
  has: (commandId: string) => stored().includes(commandId),
  add: (commandId: string) => store([...others(commandId), commandId]),
  delete: (commandId: string) => store(others(commandId)),
};
