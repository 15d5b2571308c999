import type { ModelMessage, ToolResultPart } from 'ai';
import { shortenMiddle } from '../../tools/agent-tool';
import {
  createModelMessages,
  findLastPlan,
  getCommandIds,
  type MemoryEntry,
} from './memory-entries';

/**
 * Replaces each picture when characters are counted. Providers count about the same number of tokens for every picture.
 */
const PICTURE = 'x'.repeat(4_500);
const LEFT_OUT = '[Left out to make room. Call the tool again if you need this.]';
const SHOWN_CALL = 500;
const SHOWN_RESULT = 1_500;

export function countCharacters(value: unknown): number {
  const text = JSON.stringify(value, (key, part) =>
    (key === 'image' || key === 'data') && typeof part === 'string' ? PICTURE : part,
  );
  return text.length;
}

function withText(result: ToolResultPart, value: string): MemoryEntry {
  return { type: 'result', result: { ...result, output: { type: 'text', value } } };
}

/** Returns the index of the first entry that the model hasn't read yet. It follows the model's last output. */
export function findFirstUnreadEntry(entries: readonly MemoryEntry[]): number {
  return entries.findLastIndex(({ type }) => ['said', 'told', 'summary'].includes(type)) + 1;
}

/**
 * Removes old tool results until the given number of characters is free. Keeps results that the model hasn't read yet.
 */
export function removeOldResults(
  entries: readonly MemoryEntry[],
  charactersToFree: number,
): MemoryEntry[] {
  const unread = findFirstUnreadEntry(entries);
  let missing = charactersToFree;
  return entries.map((entry, index) => {
    if (entry.type !== 'result' || index >= unread || missing <= 0) return entry;
    const shorter = withText(entry.result, LEFT_OUT);
    const freed = countCharacters(entry) - countCharacters(shorter);
    if (freed <= 0) return entry;
    missing -= freed;
    return shorter;
  });
}

/** Removes new tool results that don't fit into the given number of characters. */
export function removeOversizedResults(
  entries: readonly MemoryEntry[],
  maxCharacters: number,
): MemoryEntry[] {
  const unread = findFirstUnreadEntry(entries);
  let room = maxCharacters;
  return entries.map((entry, index) => {
    if (entry.type !== 'result' || index < unread) return entry;
    const { output } = entry.result;
    const size = countCharacters(entry);
    // The first result is shortened instead of removed, so that the model has something to work with.
    const isFirst = room === maxCharacters;
    if (size <= room) {
      room -= size;
      return entry;
    }
    if (!isFirst || (output.type !== 'text' && output.type !== 'error-text')) {
      return withText(entry.result, LEFT_OUT);
    }
    room = 0;
    return withText(entry.result, shortenMiddle(output.value, Math.floor(maxCharacters / 2)));
  });
}

/**
 * Returns the index of the first entry that is kept, so that the newest steps fit into the given number of characters.
 * The last step is always kept.
 */
export function findStartOfNewestSteps(
  entries: readonly MemoryEntry[],
  maxCharacters: number,
): number {
  let begin = entries.length;
  let size = 0;
  for (let index = entries.length - 1; index >= 0; index--) {
    const entry = entries[index];
    size += countCharacters(entry);
    if (size > maxCharacters && begin < entries.length) break;
    // A tool result must stay together with its call, so it can't be the first entry that is kept.
    if (entry?.type !== 'result') begin = index;
  }
  return begin;
}

/**
 * Replaces all entries before an index with a summary. Keeps the project's rules, the plan and the prompts of the turn
 * in progress.
 */
export function replaceWithSummary(
  entries: readonly MemoryEntry[],
  firstKeptIndex: number,
  turnId: string,
  summary: string,
): MemoryEntry[] {
  const older = entries.slice(0, firstKeptIndex);
  const turn = older.findIndex((entry) => entry.type === 'heard' && entry.command_id === turnId);
  const prompts = turn < 0 ? [] : older.slice(turn).filter(({ type }) => type === 'heard');
  const newer = entries.slice(firstKeptIndex);
  const rules = newer.some(isRules) ? undefined : older.findLast(isRules);
  const plan = findLastPlan(newer) === undefined ? findLastPlan(older) : undefined;
  return [
    {
      type: 'summary',
      command_ids: [...new Set(older.flatMap(getCommandIds))],
      text: summary,
      plan,
    },
    ...(rules ? [rules] : []),
    ...prompts,
    ...newer,
  ];
}

const isRules = ({ type }: MemoryEntry): boolean => type === 'rules';

function formatMessage({ role, content }: ModelMessage): string[] {
  if (typeof content === 'string') return [`${role}: ${content}`];
  return content.flatMap((part) => {
    switch (part.type) {
      case 'text':
        return `${role}: ${part.text}`;
      case 'tool-call':
        return `called ${part.toolName} ${shortenMiddle(JSON.stringify(part.input), SHOWN_CALL)}`;
      case 'tool-result': {
        const { output } = part;
        const text = 'value' in output ? output.value : '';
        const resultText = typeof text === 'string' ? text : JSON.stringify(text);
        return `result of ${part.toolName}: ${shortenMiddle(resultText, SHOWN_RESULT)}`;
      }
      default:
        return [];
    }
  });
}

/** Converts the conversation to text that a model can summarize, in pieces of limited length. */
export function createTranscriptPieces(
  entries: readonly MemoryEntry[],
  maxPieceLength: number,
): string[] {
  const pieces = [''];
  const entriesToSummarize = entries.filter((entry) => !isRules(entry));
  for (const line of createModelMessages(entriesToSummarize).flatMap(formatMessage)) {
    const text = shortenMiddle(line, maxPieceLength);
    const lastPiece = pieces.at(-1) ?? '';
    if (lastPiece && lastPiece.length + text.length > maxPieceLength) pieces.push(text);
    else pieces[pieces.length - 1] = lastPiece ? `${lastPiece}\n\n${text}` : text;
  }
  return pieces;
}
