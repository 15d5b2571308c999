import type { MemoryEntry } from './memory-entries';
import { findFirstUnreadEntry } from './shorten-conversation';

const LEFT_OUT =
  '[Left out: the model’s provider stopped the answer to this by its own rules. Do without it.]';

const isLeftOut = (entry: MemoryEntry): boolean => JSON.stringify(entry).includes(LEFT_OUT);

function withoutWords(entry: MemoryEntry, isCallKept: boolean): MemoryEntry[] {
  switch (entry.type) {
    case 'heard':
      return [
        {
          type: 'heard',
          command_id: entry.command_id,
          message: { role: 'user', content: LEFT_OUT },
        },
      ];
    case 'told':
      return [{ ...entry, prompt: LEFT_OUT, answer: '' }];
    case 'summary':
      return [{ ...entry, text: LEFT_OUT, plan: undefined }];
    case 'result': {
      const output = { type: 'error-text' as const, value: LEFT_OUT };
      return isCallKept ? [{ ...entry, result: { ...entry.result, output } }] : [];
    }
    case 'remark':
      return [entry];
    default:
      // The project's rules come again with the next prompt.
      return [];
  }
}

/**
 * The conversation without what was new in a request that its provider has refused by its own rules. Where
 * that was not to blame, or not alone, each further refusal takes one more of the turns before.
 */
export function removeRefusedText(entries: readonly MemoryEntry[]): MemoryEntry[] {
  const begin = findFirstUnreadEntry(entries);
  const isFirstRefusal = !entries.slice(begin).some(isLeftOut);
  const turnBefore = entries
    .slice(0, begin)
    .findLastIndex((entry) => ['heard', 'told'].includes(entry.type) && !isLeftOut(entry));
  const from = isFirstRefusal ? begin : Math.max(0, turnBefore);
  return entries.flatMap((entry, index) =>
    index < from ? entry : withoutWords(entry, isFirstRefusal),
  );
}
