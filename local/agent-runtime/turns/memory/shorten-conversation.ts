import type { ModelMessage, ToolResultPart } from 'ai';
import { truncateMiddle } from '../../tools/agent-tool';
import {
  createModelMessages,
  findLastPlan,
  getCommandIds,
  type MemoryEntry,
} from './memory-entries';

/**
 * The placeholder for a picture when characters are counted. Its length is fixed, because providers count about the
 * same number of tokens for every picture.
 */
const PICTURE = 'x'.repeat(4_500);
const LEFT_OUT = '[Left out to make room. Call the tool again if you need this.]';
const SHOWN_CALL = 500;
const SHOWN_RESULT = 1_500;

export function countCharactersAsJson(value: unknown): number {
  const text = JSON.stringify(value, (key, part) =>
    (key === 'image' || key === 'data') && typeof part === 'string' ? PICTURE : part,
  );
  return text.length;
}

function withText(result: ToolResultPart, value: string): MemoryEntry {
  return { type: 'result', result: { ...result, output: { type: 'text', value } } };
}

/**
 * Returns the index of the first entry that the model hasn't read yet, which is the one after the model's last output.
 */
export function findIndexAfterLastModelOutput(entries: readonly MemoryEntry[]): number {
  return entries.findLastIndex(({ type }) => ['said', 'told', 'summary'].includes(type)) + 1;
}

/**
 * Removes old tool results until the given number of characters is free. Keeps results that the model hasn't read yet.
 */
export function removeOldestToolResults(
  entries: readonly MemoryEntry[],
  charactersToFree: number,
): MemoryEntry[] {
  const firstUnseenByModel = findIndexAfterLastModelOutput(entries);
  let remainingCharacters = charactersToFree;
  return entries.map((entry, index) => {
    const mustKeep = index >= firstUnseenByModel || remainingCharacters <= 0;
    if (entry.type !== 'result' || mustKeep) return entry;
    const shorterEntry = withText(entry.result, LEFT_OUT);
    const freedCharacters = countCharactersAsJson(entry) - countCharactersAsJson(shorterEntry);
    if (freedCharacters <= 0) return entry;
    remainingCharacters -= freedCharacters;
    return shorterEntry;
  });
}

/**
 * Removes tool results that don't fit into the given number of characters. Only affects results that the model hasn't
 * read yet.
 */
export function removeOversizedResults(
  entries: readonly MemoryEntry[],
  maxCharacters: number,
): MemoryEntry[] {
  const firstUnseenByModel = findIndexAfterLastModelOutput(entries);
  let remainingCharacters = maxCharacters;
  let hasKeptResult = false;
  return entries.map((entry, index) => {
    if (entry.type !== 'result' || index < firstUnseenByModel) return entry;
    const { output } = entry.result;
    const size = countCharactersAsJson(entry);
    if (size <= remainingCharacters) {
      remainingCharacters -= size;
      hasKeptResult = true;
      return entry;
    }
    const isText = output.type === 'text' || output.type === 'error-text';
    // Leaves out results that don't fit. If no result has been kept so far, shortens this one instead, so that the
    // model can read at least a part of it.
    if (hasKeptResult || !isText) return withText(entry.result, LEFT_OUT);
    remainingCharacters = 0;
    hasKeptResult = true;
    return withText(entry.result, truncateMiddle(output.value, Math.floor(maxCharacters / 2)));
  });
}

/**
 * Returns the index of the first entry to keep, so that the kept entries have at most `maxCharacters` characters in
 * total. At least one entry is kept, even if it is longer than that.
 */
export function findIndexOfFirstEntryToKeep(
  entries: readonly MemoryEntry[],
  maxCharacters: number,
): number {
  let firstKept = entries.length;
  let characters = 0;
  for (let index = entries.length - 1; index >= 0; index--) {
    const entry = entries[index];
    characters += countCharactersAsJson(entry);
    const hasKeptStep = firstKept < entries.length;
    if (characters > maxCharacters && hasKeptStep) break;
    // The kept entries can't begin with a tool result, because it would be separated from its call.
    if (entry?.type !== 'result') firstKept = index;
  }
  return firstKept;
}

/**
 * Replaces all entries before an index with a summary. Keeps the project's rules, the plan and the prompts of the turn
 * in progress.
 */
export function replaceOldEntriesWithSummary(
  entries: readonly MemoryEntry[],
  firstKeptIndex: number,
  currentTurnId: string,
  summary: string,
): MemoryEntry[] {
  const olderEntries = entries.slice(0, firstKeptIndex);
  const newerEntries = entries.slice(firstKeptIndex);
  // Finds the prompt that started the turn. Prompts are stored as entries of the type `heard`.
  const startOfTurn = olderEntries.findIndex(
    (entry) => entry.type === 'heard' && entry.command_id === currentTurnId,
  );
  const entriesOfTurn = startOfTurn < 0 ? [] : olderEntries.slice(startOfTurn);
  const prompts = entriesOfTurn.filter(({ type }) => type === 'heard');
  // Each rules entry repeats the complete rules, so only the latest one is kept.
  const rules = newerEntries.some(isRules) ? undefined : olderEntries.findLast(isRules);
  const hasNewerPlan = findLastPlan(newerEntries) !== undefined;
  return [
    {
      type: 'summary',
      command_ids: [...new Set(olderEntries.flatMap(getCommandIds))],
      text: summary,
      plan: hasNewerPlan ? undefined : findLastPlan(olderEntries),
    },
    ...(rules ? [rules] : []),
    ...prompts,
    ...newerEntries,
  ];
}

const isRules = ({ type }: MemoryEntry): boolean => type === 'rules';

/** Converts a message to texts that a model can summarize, one for each part of the message. */
function formatMessage({ role, content }: ModelMessage): string[] {
  if (typeof content === 'string') return [`${role}: ${content}`];
  return content.flatMap((part) => {
    switch (part.type) {
      case 'text':
        return `${role}: ${part.text}`;
      case 'tool-call':
        return `called ${part.toolName} ${truncateMiddle(JSON.stringify(part.input), SHOWN_CALL)}`;
      case 'tool-result': {
        const { output } = part;
        const text = 'value' in output ? output.value : '';
        const resultText = typeof text === 'string' ? text : JSON.stringify(text);
        return `result of ${part.toolName}: ${truncateMiddle(resultText, SHOWN_RESULT)}`;
      }
      default:
        return [];
    }
  });
}

/** Converts the conversation to text that a model can summarize, in pieces of limited length. */
export function splitTranscriptIntoPieces(
  entries: readonly MemoryEntry[],
  maxPieceLength: number,
): string[] {
  const entriesToSummarize = entries.filter((entry) => !isRules(entry));
  const texts = createModelMessages(entriesToSummarize).flatMap(formatMessage);
  const pieces: string[] = [];
  let currentPiece = '';
  for (const text of texts) {
    const shortText = truncateMiddle(text, maxPieceLength);
    if (currentPiece === '') {
      currentPiece = shortText;
    } else if (currentPiece.length + shortText.length <= maxPieceLength) {
      currentPiece += `\n\n${shortText}`;
    } else {
      pieces.push(currentPiece);
      currentPiece = shortText;
    }
  }
  return [...pieces, currentPiece];
}
