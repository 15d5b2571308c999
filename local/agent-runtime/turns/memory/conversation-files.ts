import type { MemoryEntry } from './memory-entries';
import { findIndexAfterLastModelOutput } from './shorten-conversation';

/**
 * The limits for the pictures and documents in a conversation. Every request contains all of them, and providers accept
 * only a certain number and size.
 */

const MOST_FILES = 90;
const MOST_CHARACTERS = 28 * 1024 * 1024;

interface Part {
  type: string;
  text?: string;
  data?: unknown;
  image?: unknown;
  filename?: string;
}

const isFile = ({ type }: Part): boolean =>
  ['image', 'file', 'image-data', 'file-data'].includes(type);

function partsOf(entry: MemoryEntry): readonly Part[] {
  if (entry.type === 'heard') {
    return typeof entry.message.content === 'string' ? [] : (entry.message.content as Part[]);
  }
  if (entry.type !== 'result' || entry.result.output.type !== 'content') return [];
  return entry.result.output.value as Part[];
}

const filesOf = (entry: MemoryEntry): Part[] => partsOf(entry).filter(isFile);

function withParts(entry: MemoryEntry, parts: Part[]): MemoryEntry {
  const content = parts as never;
  if (entry.type === 'heard') return { ...entry, message: { ...entry.message, content } };
  if (entry.type !== 'result') return entry;
  return { ...entry, result: { ...entry.result, output: { type: 'content', value: content } } };
}

export const listAttachedFileNames = (
  entries: readonly MemoryEntry[],
  begin = 0,
  end?: number,
): string[] =>
  entries
    .slice(begin, end)
    .flatMap(filesOf)
    .map(({ filename = 'a picture' }) => filename);

export function replaceAttachmentsWithPlaceholders(
  conversationEntries: readonly MemoryEntry[],
  reasonForRemoval: string,
  startIndex = 0,
  endIndex = conversationEntries.length,
): MemoryEntry[] {
  const replaceFile = (part: Part): Part => {
    if (!isFile(part)) return part;
    return { type: 'text', text: `[${part.filename ?? 'A picture'} ${reasonForRemoval}]` };
  };
  return conversationEntries.map((entry, index) => {
    const isInRange = index >= startIndex && index < endIndex;
    if (!isInRange || filesOf(entry).length === 0) return entry;
    return withParts(entry, partsOf(entry).map(replaceFile));
  });
}

export function removeOldestFilesIfConversationIsTooLarge(
  entries: readonly MemoryEntry[],
): MemoryEntry[] | null {
  const fileSizes = entries.map((entry) =>
    filesOf(entry).map(({ data, image }) => String(data ?? image).length),
  );
  const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
  let fileCount = fileSizes.flat().length;
  let characters = sum(fileSizes.flat());
  if (fileCount <= MOST_FILES && characters <= MOST_CHARACTERS) return null;

  // Keeps all files that were added after the model's last output, because the model hasn't seen them yet.
  let firstKeptIndex = 0;
  for (const sizes of fileSizes.slice(0, findIndexAfterLastModelOutput(entries))) {
    // Once the limit is reached, removes files from the context until it is half empty. Removing them one by one would
    // invalidate the prompt cache each time.
    const isHalfFree = fileCount <= MOST_FILES / 2 && characters <= MOST_CHARACTERS / 2;
    if (isHalfFree) break;
    fileCount -= sizes.length;
    characters -= sum(sizes);
    firstKeptIndex++;
  }
  return replaceAttachmentsWithPlaceholders(
    entries,
    'was left out to make room.',
    0,
    firstKeptIndex,
  );
}
