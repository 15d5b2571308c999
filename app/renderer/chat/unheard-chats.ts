import { readStored, windowStorage, writeStored } from '../services/navigation/window-storage';

const KEY = 'vostrel.unheard-chats';
/** Whoever has more of them remembers the newest. */
const MOST = 50;

function stored(): string[] {
  try {
    const ids: unknown = JSON.parse(readStored(windowStorage('localStorage'), KEY) ?? '[]');
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

const others = (chatId: string) => stored().filter((id) => id !== chatId);
const store = (ids: string[]) =>
  writeStored(
    windowStorage('localStorage'),
    KEY,
    ids.length > 0 ? JSON.stringify(ids.slice(-MOST)) : null,
  );

/** Chats whose last prompt no AI has read. A provider may be connected days later. */
export const unheardChats = {
  has: (chatId: string) => stored().includes(chatId),
  add: (chatId: string) => store([...others(chatId), chatId]),
  delete: (chatId: string) => store(others(chatId)),
};
