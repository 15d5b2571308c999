import { keptTexts } from '../../services/kept-texts/texts-of-account';

/** The texts that the user has sent, by their chats: a deleted chat takes its own along. */

const KEPT_ENTRIES = 100;

interface SentText {
  text: string;
  /** Milliseconds since the epoch. */
  at: number;
}

function parse(stored: string | null): SentText[] {
  try {
    const entries: unknown[] = JSON.parse(stored ?? '[]');
    // Earlier versions kept the texts alone.
    return entries.map((entry) =>
      typeof entry === 'string' ? { text: entry, at: 0 } : (entry as SentText),
    );
  } catch {
    return [];
  }
}

const store = (place: string, entries: readonly SentText[]) =>
  keptTexts().write('sent', place, entries.length > 0 ? JSON.stringify(entries) : null);

const byPlace = () =>
  keptTexts()
    .list('sent')
    .flatMap(([place, stored]) => parse(stored).map((entry) => ({ place, ...entry })))
    .sort((one, other) => one.at - other.at);

/** Of all chats, the newest last. */
export const listSentTexts = (): string[] =>
  byPlace()
    .map(({ text }) => text)
    .filter((text, index, texts) => text !== texts[index - 1]);

export function keepSentText(place: string, text: string): void {
  if (!text.trim()) return;
  const entries = byPlace();
  const oldest = entries.length >= KEPT_ENTRIES && entries[0];
  if (oldest) store(oldest.place, parse(keptTexts().read('sent', oldest.place)).slice(1));
  store(place, [...parse(keptTexts().read('sent', place)), { text, at: Date.now() }]);
}

/** The prompt has got a chat of its own. */
export function moveSentText(from: string, to: string, isMeant: (text: string) => boolean): void {
  const entries = parse(keptTexts().read('sent', from));
  const moved = entries.findLast(({ text }) => isMeant(text));
  if (!moved) return;
  store(
    from,
    entries.filter((entry) => entry !== moved),
  );
  store(to, [...parse(keptTexts().read('sent', to)), moved]);
}
