import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';

const MAX_ENTRIES = 100;

interface SentText {
  text: string;
  /** The time when the text was sent, in milliseconds since 1970. */
  at: number;
}

function parse(stored: string | null): SentText[] {
  try {
    const entries: unknown[] = JSON.parse(stored ?? '[]');
    // Converts the entries of earlier versions, which were plain strings.
    return entries.map((entry) =>
      typeof entry === 'string' ? { text: entry, at: 0 } : (entry as SentText),
    );
  } catch {
    return [];
  }
}

const store = (scopeKey: string, entries: readonly SentText[]) =>
  getUnsentTexts().write('sent', scopeKey, entries.length > 0 ? JSON.stringify(entries) : null);

const readAll = () =>
  getUnsentTexts()
    .list('sent')
    .flatMap(([place, stored]) => parse(stored).map((entry) => ({ place, ...entry })))
    .sort((a, b) => a.at - b.at);

/** Lists the texts that the user has sent in all chats, with the newest last. */
export const getPromptHistory = (): string[] =>
  readAll()
    .map(({ text }) => text)
    .filter((text, index, texts) => text !== texts[index - 1]);

/** Remembers a text that the user has sent in a chat. The text is deleted together with the chat. */
export function addToPromptHistory(scopeKey: string, text: string): void {
  if (!text.trim()) return;
  const entries = readAll();
  const oldest = entries.length >= MAX_ENTRIES && entries[0];
  if (oldest) store(oldest.place, parse(getUnsentTexts().read('sent', oldest.place)).slice(1));
  store(scopeKey, [...parse(getUnsentTexts().read('sent', scopeKey)), { text, at: Date.now() }]);
}

export function movePromptHistoryEntry(
  sourceChatKey: string,
  targetChatKey: string,
  isPromptToMove: (text: string) => boolean,
): void {
  const entries = parse(getUnsentTexts().read('sent', sourceChatKey));
  const moved = entries.findLast(({ text }) => isPromptToMove(text));
  if (!moved) return;
  store(
    sourceChatKey,
    entries.filter((entry) => entry !== moved),
  );
  store(targetChatKey, [...parse(getUnsentTexts().read('sent', targetChatKey)), moved]);
}
