import type { MemoryEntry } from './memory-entries';
import { findIndexAfterLastModelOutput } from './shorten-conversation';

const LEFT_OUT =
  '[Left out: the model’s provider stopped the answer to this by its own rules. Do without it.]';

const isLeftOut = (entry: MemoryEntry): boolean => JSON.stringify(entry).includes(LEFT_OUT);

/**
 * Replaces the text of an entry with a placeholder, or removes the whole entry. Keeps a tool result as a placeholder if
 * its call is kept (`isCallKept`), because providers require a result for each call.
 */
function removeText(entry: MemoryEntry, isCallKept: boolean): MemoryEntry[] {
  switch (entry.type) {
    // The agent has received a prompt or another message from the user.
    case 'heard':
      return [
        {
          type: 'heard',
          command_id: entry.command_id,
          message: { role: 'user', content: LEFT_OUT },
        },
      ];
    // A turn of which only the prompt and the answer are known.
    case 'told':
      return [{ ...entry, prompt: LEFT_OUT, answer: '' }];
    case 'summary':
      return [{ ...entry, text: LEFT_OUT, plan: undefined }];
    case 'result': {
      const output = { type: 'error-text' as const, value: LEFT_OUT };
      return isCallKept ? [{ ...entry, result: { ...entry.result, output } }] : [];
    }
    // A message from Vostrel itself.
    case 'remark':
      return [entry];
    default:
      return [];
  }
}

export function removeTextRefusedByModelProvider(
  memoryEntries: readonly MemoryEntry[],
): MemoryEntry[] {
  const firstUnread = findIndexAfterLastModelOutput(memoryEntries);
  const isFirstRefusal = !memoryEntries.slice(firstUnread).some(isLeftOut);
  const previousTurn = memoryEntries
    .slice(0, firstUnread)
    .findLastIndex((entry) => ['heard', 'told'].includes(entry.type) && !isLeftOut(entry));
  const firstRemoved = isFirstRefusal ? firstUnread : Math.max(0, previousTurn);
  return memoryEntries.flatMap((entry, index) =>
    index < firstRemoved ? entry : removeText(entry, isFirstRefusal),
  );
}
